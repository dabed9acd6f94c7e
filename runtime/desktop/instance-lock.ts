import { createHash } from 'node:crypto'
import { rmSync } from 'node:fs'
import { connect, createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

/** One address per user and data folder, so that studios on different folders run beside one another. */
function address(dataDir: string) {
  const folder = createHash('sha256').update(dataDir).digest('hex').slice(0, 16)
  const name = `kelm-studio-${process.getuid?.() ?? ''}-${folder}`
  if (process.platform === 'win32') return `\\\\.\\pipe\\${name}`
  // Linux forgets this kind of socket with its process, however that ended.
  return process.platform === 'linux' ? `\0${name}` : join(tmpdir(), name)
}

/** Any process of this machine can speak to the lock. */
function readArguments(text: string): string[] | null {
  try {
    const sent: unknown = JSON.parse(text)
    return Array.isArray(sent) ? sent.map(String) : null
  } catch {
    return null
  }
}

/** Null when a studio runs on this folder already: it has been handed the arguments then. */
export async function takeLock(
  dataDir: string,
  argv: string[],
  handedOver: (argv: string[]) => void,
): Promise<{ release(): void } | null> {
  const path = address(dataDir)
  const server = createServer((socket) => {
    let text = ''
    socket
      .setEncoding('utf8')
      .on('data', (part: string) => (text += part))
      .on('error', () => {})
    socket.on('end', () => {
      const sent = readArguments(text)
      if (sent) handedOver(sent)
      socket.end()
    })
  })
  const listen = () =>
    new Promise<boolean>((resolve, reject) => {
      server.once('error', (error: NodeJS.ErrnoException) =>
        error.code === 'EADDRINUSE' ? resolve(false) : reject(error),
      )
      server.listen(path, () => resolve(true))
    })
  const handOver = () =>
    new Promise<boolean>((resolve) => {
      const socket = connect(path, () => socket.end(JSON.stringify(argv)))
      socket
        .on('error', () => resolve(false))
        .on('close', () => resolve(true))
        .resume()
    })

  for (let attempt = 0; attempt < 3; attempt++) {
    if (await listen()) {
      server.unref()
      return { release: () => void server.close() }
    }
    if (await handOver()) return null
    // Nobody answers: the file is left over from a studio that was killed.
    if (path.startsWith('/')) rmSync(path, { force: true })
  }
  throw new Error('the running studio does not answer')
}
