import { randomBytes } from 'node:crypto'
import {
  accessSync,
  closeSync,
  constants,
  lstatSync,
  openSync,
  readdirSync,
  readlinkSync,
  rmSync,
  symlinkSync,
} from 'node:fs'
import { connect, createServer } from 'node:net'
import { basename, join } from 'node:path'
import { ownFolder } from './own-folder'

const MOST_CHARACTERS = 2 ** 20
const MOST_TRIES = 20
/** How long a running studio may take to answer. One that starts or writes much may stand still for a moment. */
const ANSWERS_WITHIN_MS = 15_000
/** The failures of a socket at which nobody listens. */
const GONE = ['ENOENT', 'ECONNREFUSED']
/** The longest address of a socket, in bytes. Some systems silently cut off the rest. */
const LONGEST_ADDRESS = 103

function readArguments(text: string): string[] | null {
  try {
    const sent: unknown = JSON.parse(text)
    return Array.isArray(sent) ? sent.map(String) : null
  } catch {
    return null
  }
}

/** Turns names in a folder into addresses of sockets, which must be short even where the folder's path is long. */
function openAddresses(folder: string) {
  const open = process.platform === 'linux' ? openSync(folder, 'r') : null
  return {
    of(name: string): string {
      if (process.platform === 'win32') return `\\\\.\\pipe\\kelm-studio-${name}`
      const address = join(open === null ? folder : `/proc/self/fd/${open}`, name)
      if (Buffer.byteLength(address) > LONGEST_ADDRESS) throw new Error(`the path of ${folder} is too long`)
      return address
    },
    close: () => void (open !== null && closeSync(open)),
  }
}

/**
 * Null when a studio runs on this folder already: it has been handed the arguments then.
 *
 * Each studio that runs has a numbered link to its socket, and the highest number is the lock. The link outlives its
 * studio: of all starts that find nobody behind it, one gets the next number, and the others speak to that one.
 */
export async function takeLock(
  dataDir: string,
  argv: string[],
  handedOver: (argv: string[]) => void,
  log: (...parts: unknown[]) => void = console.warn,
): Promise<{ release(): void } | null> {
  const folder = join(dataDir, 'lock')
  ownFolder(dataDir, log)
  // The folder's content is cleared away, so it must not be a link to another folder. A file in its place is removed.
  if (lstatSync(folder, { throwIfNoEntry: false })?.isDirectory() === false) rmSync(folder)
  ownFolder(folder, log)
  const addresses = openAddresses(folder)
  const linkOf = (number: number) => join(folder, String(number))
  const numbers = () => readdirSync(folder).map(Number).filter(Number.isInteger)
  const highest = () => Math.max(0, ...numbers())
  const socketOf = (number: number) => {
    try {
      return basename(readlinkSync(linkOf(number)))
    } catch {
      return null
    }
  }

  const server = createServer((socket) => {
    let text = ''
    socket.setEncoding('utf8').on('error', () => {})
    socket.on('data', (part: string) => {
      text += part
      if (text.length > MOST_CHARACTERS) socket.destroy()
    })
    socket.on('end', () => {
      const sent = readArguments(text)
      if (sent) handedOver(sent)
      socket.end()
    })
  })
  const listen = (name: string) =>
    new Promise<void>((resolve, reject) => server.once('error', reject).listen(addresses.of(name), resolve))
  const release = () => {
    server.close()
    addresses.close()
  }

  /** Hands the arguments to the studio behind that name. Answers the code of what went wrong, else null. */
  const handOver = (name: string) =>
    new Promise<string | null>((resolve, reject) => {
      const socket = connect(addresses.of(name), () => socket.end(JSON.stringify(argv)))
      const late = setTimeout(() => {
        reject(new Error('it runs already and does not answer; end that one first'))
        socket.destroy()
      }, ANSWERS_WITHIN_MS)
      socket
        .on('error', (error: NodeJS.ErrnoException) => resolve(error.code!))
        .on('close', () => {
          clearTimeout(late)
          resolve(null)
        })
        .resume()
    })

  const claim = (number: number, name: string) => {
    try {
      symlinkSync(name, linkOf(number), 'junction')
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'EEXIST') return false
      throw error
    }
    if (highest() === number) return true
    // This start was held up while others came and went, and their numbers had been cleared away.
    rmSync(linkOf(number))
    return false
  }

  const clearBelow = (own: number) => {
    for (const number of numbers().filter((other) => other < own)) {
      const name = socketOf(number)
      if (name) rmSync(join(folder, name), { force: true })
      rmSync(linkOf(number), { force: true })
    }
  }

  try {
    const own = `s${randomBytes(8).toString('hex')}`
    for (let tries = 0; tries < MOST_TRIES; tries++) {
      const last = highest()
      const running = socketOf(last)
      const failure = running ? await handOver(running) : 'ENOENT'
      if (failure === null) {
        release()
        return null
      }
      // The studio ended while it was spoken to, and the next try finds nobody.
      if (!GONE.includes(failure)) continue
      // Fails with the folder's name when nothing can be written there; a socket's failure would name a number.
      accessSync(folder, constants.W_OK)
      // The link comes second, so that whoever follows it is answered.
      if (!server.listening) await listen(own)
      if (!claim(last + 1, own)) continue
      clearBelow(last + 1)
      server.unref()
      return { release }
    }
    throw new Error('the running studio does not answer')
  } catch (error) {
    release()
    throw error
  }
}
