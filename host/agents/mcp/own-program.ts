import { readFileSync } from 'node:fs'
import type { Socket } from 'node:net'

const ESTABLISHED = '01'
const ROOT = 0

/** How the system's table writes an address; one of IPv6 has more in front. */
function inTable(address = '', port = 0): string {
  const bytes = address.split('.').toReversed().map(Number)
  return `${Buffer.from(bytes).toString('hex')}:${port.toString(16).padStart(4, '0')}`.toUpperCase()
}

/** A machine without IPv6 has no table for it. */
function readTable(name: string): string[] {
  try {
    return readFileSync(`/proc/self/net/${name}`, 'utf8').trim().split('\n').slice(1)
  } catch {
    return []
  }
}

/**
 * Does this user's own program speak at the other end? Every user of the machine reaches the port, and one who holds it
 * while the studio is off is sent the token. Only Linux tells whose a connection is; elsewhere the token alone counts.
 */
export function isOwnProgram(socket: Socket): boolean {
  const me = process.getuid?.()
  const connections = readTable('tcp')
  if (process.platform !== 'linux' || connections.length === 0) return true
  const from = inTable(socket.remoteAddress, socket.remotePort)
  const to = inTable(socket.localAddress, socket.localPort)
  return [...connections, ...readTable('tcp6')].some((line) => {
    const [, its, other, state, , , , user] = line.trim().split(/\s+/)
    // One that its program has closed already is nobody's any more.
    if (state !== ESTABLISHED || !its?.endsWith(from) || !other?.endsWith(to)) return false
    return Number(user) === me || Number(user) === ROOT
  })
}
