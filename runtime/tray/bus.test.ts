import { expect, test } from 'vitest'
import { connectBus } from './bus'
import { CALL, ERROR, REPLY, variant } from './bus-wire'
import { startBus } from './test-bus'

test.skipIf(process.platform === 'win32')('odd calls are refused, and the next one is answered', async () => {
  const { env, heard, send } = await startBus()
  const bus = await connectBus(env)
  bus.serve('/item', { properties: { Id: variant('s', 'studio'), Broken: variant('s', 5) }, methods: {} })

  const get = { kind: CALL, path: '/item', member: 'Get', interface: 'org.freedesktop.DBus.Properties' }
  for (const name of ['constructor', 'Broken', 'Id']) send({ ...get, signature: 'ss', body: ['', name] })
  const answers = () => heard.flatMap(({ kind }) => (kind === CALL ? [] : [kind]))
  await expect.poll(answers).toEqual([ERROR, ERROR, REPLY])
})
