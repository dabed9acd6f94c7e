import { mkdtempSync, rmSync } from 'node:fs'
import { createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { connectBus } from './bus'
import { CALL, decodeMessage, encodeMessage, ERROR, REPLY, variant } from './bus-wire'
import type { Message } from './bus-wire'

test.skipIf(process.platform === 'win32')('odd calls are refused, and the next one is answered', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'kelm-bus-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const answers: Message[] = []
  let call = (_path: string, _member: string, _body: string[]) => {}
  const server = createServer((socket) => {
    let serial = 0
    call = (path, member, body) => {
      const to = { path, member, interface: 'org.freedesktop.DBus.Properties' }
      socket.write(encodeMessage({ kind: CALL, serial: ++serial, ...to, signature: 's'.repeat(body.length), body }))
    }
    socket.once('data', () => socket.write('OK 1\r\n'))
    socket.on('data', (bytes: Buffer) => {
      const start = bytes.indexOf('BEGIN\r\n')
      let rest = start < 0 ? bytes : bytes.subarray(start + 7)
      for (let next = decodeMessage(rest); next; next = decodeMessage(rest)) {
        rest = next.rest
        if (next.message.kind !== CALL) answers.push(next.message)
        else socket.write(encodeMessage({ kind: REPLY, serial: ++serial, replyTo: next.message.serial }))
      }
    })
  })
  const path = join(folder, 'bus')
  await new Promise<void>((resolve) => server.listen(path, resolve))
  const bus = await connectBus({ DBUS_SESSION_BUS_ADDRESS: `unix:path=${path}` })
  onTestFinished(() => {
    bus.close()
    server.close()
  })
  bus.serve('/item', { properties: { Id: variant('s', 'studio'), Broken: variant('s', 5) }, methods: {} })

  for (const name of ['constructor', 'Broken', 'Id']) call('/item', 'Get', ['', name])
  await expect.poll(() => answers.map(({ kind }) => kind)).toEqual([ERROR, ERROR, REPLY])
})
