import { ClusterRest } from '#core/cluster/cluster-rest'
import { expect, test, vi } from 'vitest'
import { effectScope } from 'vue'
import { useCommands } from './use-commands'

test('commands wait for each other, and a refusal ends only what belongs together', async () => {
  const sent: unknown[] = []
  let answer = (_error?: Error) => {}
  vi.spyOn(ClusterRest, 'request').mockImplementation((_method, _path, options) => {
    sent.push(Object.values(options!.body as object).join(' '))
    return new Promise((resolve, reject) => (answer = (error) => (error ? reject(error) : resolve({}))))
  })
  const settle = () => new Promise((resolve) => setTimeout(resolve))
  const scope = effectScope()
  const commands = scope.run(() => useCommands(() => 'lamp'))!
  const dim = (value: number) =>
    commands.send([
      ['power', true],
      ['brightness', value],
    ])

  dim(40)
  dim(50)
  dim(60)
  commands.send([['power', false]])
  expect(sent).toEqual(['power true'])
  answer(new Error('HOMEASSIST_DEVICE_UNREACHABLE'))
  await settle()
  expect(commands.refusal).toMatchObject({ code: 'HOMEASSIST_DEVICE_UNREACHABLE' })
  for (let i = 0; i < 3; i++) {
    answer()
    await settle()
  }
  // 50 was never sent: 60 had taken its place.
  expect([sent, commands.isBusy]).toEqual([['power true', 'power true', 'brightness 60', 'power false'], false])
  scope.stop()
})
