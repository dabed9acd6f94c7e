import { expect, test, vi } from 'vitest'
import { takeLock } from './instance-lock'

test('the second start hands its arguments over and gets no lock', async () => {
  const folder = `/nowhere/${process.pid}`
  const handedOver = vi.fn<(argv: string[]) => void>()
  const first = await takeLock(folder, [], handedOver)
  expect(await takeLock(folder, ['kelm://plant.example/home'], () => {})).toBeNull()
  await vi.waitFor(() => expect(handedOver).toHaveBeenCalledExactlyOnceWith(['kelm://plant.example/home']))

  first!.release()
  const next = await takeLock(folder, [], () => {})
  expect(next).not.toBeNull()
  next!.release()
})
