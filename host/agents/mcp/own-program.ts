import { readFileSync } from 'node:fs'
import type { Server, Socket } from 'node:net'

const ESTABLISHED = '01'
const ROOT = 0

/** An address as the kernel's table of connections writes it. In the table for IPv6 more digits stand before it. */
function inTable(address = '', port = 0): string {
  const bytes = address.split('.').toReversed().map(Number)
  return `${Buffer.from(bytes).toString('hex')}:${port.toString(16).padStart(4, '0')}`.toUpperCase()
}
const LENGTH = inTable('127.0.0.1').length

/** The rows of one of the kernel's tables of connections. A machine without IPv6 has no table for it. */
function readTable(name: string): string[] {
  try {
    return readFileSync(`/proc/self/net/${name}`, 'utf8').trim().split('\n').slice(1)
  } catch {
    return []
  }
}

/** Whose program speaks from the first address to the second. Null: this system doesn't tell. */
function readUsers(): Map<string, number> | null {
  const connections = readTable('tcp')
  if (process.platform !== 'linux' || connections.length === 0) return null
  const all = [...connections, ...readTable('tcp6')].map((line) => line.trim().split(/\s+/))
  return new Map(
    all
      // One that its program has closed already is nobody's any more.
      .filter(([, , , state]) => state === ESTABLISHED)
      .map(([, from, to, , , , , user]) => [from!.slice(-LENGTH) + to!.slice(-LENGTH), Number(user)]),
  )
}

/** In milliseconds. The table can be long, so connections that open together are looked up together. */
const TOGETHER_MS = 20
const lookups = new WeakMap<Socket, Promise<boolean>>()

/**
 * Serves this user's own programs alone. Every user of the machine reaches the port, and one who holds it while the
 * studio is off is sent the token; empty connections would take the places of the operator's agents. So those of others
 * are closed. Only Linux tells whose a connection is; elsewhere the token alone counts.
 */
export function ownProgramsOnly<S extends Server>(server: S): S {
  let reading: Promise<ReturnType<typeof readUsers>> | null = null
  const isOwn = async (socket: Socket): Promise<boolean> => {
    reading ??= new Promise((resolve) =>
      setTimeout(() => {
        reading = null
        resolve(readUsers())
      }, TOGETHER_MS),
    )
    const users = await reading
    const { remoteAddress, remotePort, localAddress, localPort } = socket
    const user = users?.get(inTable(remoteAddress, remotePort) + inTable(localAddress, localPort))
    const isTheirs = !users || user === ROOT || user === process.getuid?.()
    if (!isTheirs) socket.destroy()
    return isTheirs
  }
  return server.on('connection', (socket: Socket) => void lookups.set(socket, isOwn(socket)))
}

/** To be awaited before anything is done for a connection. */
export const isOwnProgram = (socket: Socket): Promise<boolean> => lookups.get(socket) ?? Promise.resolve(false)
