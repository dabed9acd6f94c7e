/*
 * Checks that a stop given while a later message is still being sent is not lost, and that the
 * message's turn ends as stopped.
 */
import { expect, test, vi } from 'vitest'
import { CLUSTER, createWorld, heard } from './test-assistant'

vi.mock('./route', () => import('./test-route'))

test('a Stop holds for a message whose engine is only starting', async () => {
  const world = createWorld()
  const studio = world.openStudio()
  const sent = await studio.send(CLUSTER, null, { text: 'First' })
  const { conversation } = sent as { conversation: string }
  await vi.waitFor(() => expect(heard(world, 'turn-done')).toHaveLength(1))
  world.engines.get(conversation)!()

  // This never settles, so the second turn can't finish by itself before the stop takes effect.
  world.play = () => new Promise(() => {})
  const second = studio.send(CLUSTER, conversation, { text: 'Second' })
  studio.stopTurn(CLUSTER, conversation)
  await second
  await vi.waitFor(() => expect(heard(world, 'turn-done').at(-1)).toMatchObject({ stopped: true }))
})
