// A session bus for tests, with one program on it: the one that connects.
import { mkdtempSync, rmSync } from 'node:fs'
import { createServer } from 'node:net'
import type { Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import { CALL, decodeMessage, encodeMessage, REPLY } from './bus-wire'
import type { Message } from './bus-wire'

/** `replies`: what a call of this name is answered; others get an empty reply. */
export async function startBus(replies: Record<string, Pick<Message, 'signature' | 'body'>> = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'kelm-bus-'))
  const heard: Message[] = []
  let serial = 0
  let program: Socket
  const send = (message: Omit<Message, 'serial'>) => void program.write(encodeMessage({ ...message, serial: ++serial }))
  const server = createServer((socket) => {
    program = socket
    socket.once('data', () => socket.write('OK 1\r\n'))
    socket.on('data', (bytes: Buffer) => {
      const start = bytes.indexOf('BEGIN\r\n')
      let rest = start < 0 ? bytes : bytes.subarray(start + 7)
      for (let next = decodeMessage(rest); next; next = decodeMessage(rest)) {
        const { message } = next
        rest = next.rest
        heard.push(message)
        if (message.kind === CALL) send({ kind: REPLY, replyTo: message.serial, ...replies[message.member!] })
      }
    })
  })
  const path = join(folder, 'bus')
  await new Promise<void>((resolve) => server.listen(path, resolve))
  onTestFinished(() => {
    program?.destroy()
    server.close()
    rmSync(folder, { recursive: true, force: true })
  })
  return { env: { DBUS_SESSION_BUS_ADDRESS: `unix:path=${path}` }, heard, send }
}
