import { isObject, textOf } from '#libs/values'
import type { App } from '#runtime/types'
import { createHash } from 'node:crypto'
import { createReadStream, createWriteStream } from 'node:fs'
import { mkdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import type { Installer } from './installer'
import type { AutoUpdater, UpdateEvents } from './updater'

/**
 * A release as `latest-<platform>.json` on the feed states it: {version, files: {<processor>: {name, sha512, size}}},
 * the checksum in lower-case hexadecimal digits.
 */
interface Release {
  version: string
  name: string
  sha512: string
  size: number
}

function releaseIn(document: unknown, arch: string): Release {
  const files = isObject(document) && isObject(document.files) ? document.files : {}
  const file = Object.hasOwn(files, arch) ? files[arch] : null
  if (isObject(document) && isObject(file)) {
    const [version, name, sha512] = [document.version, file.name, file.sha512].map(textOf) as [string, string, string]
    const size = Number(file.size)
    // The name becomes part of a path and of an address.
    const safe = /^\d+\.\d+\.\d+$/.test(version) && /^\w[\w.-]*$/.test(name)
    if (safe && /^[0-9a-f]{128}$/.test(sha512) && size > 0) return { version, name, sha512, size }
  }
  throw new Error('The update feed names no release for this computer')
}

const isNewer = (version: string, than: string): boolean => version.localeCompare(than, 'en', { numeric: true }) > 0

/** `fetch` throws a TypeError when the network fails. The code tells that from other failures. */
const reasonOf = (error: unknown): unknown =>
  error instanceof TypeError ? Object.assign(error, { code: 'ECONNRESET' }) : error

/** Fetches updates from the generic feed. Nothing is ready before its checksum and its signature were found right. */
export function createFeedClient({
  app,
  platform,
  arch,
  folder,
  installer,
  fetch,
}: {
  app: Pick<App, 'version' | 'on' | 'quit'>
  platform: NodeJS.Platform
  arch: string
  /** Holds nothing but the newest update. */
  folder: string
  installer: Installer
  fetch: typeof globalThis.fetch
}): AutoUpdater {
  const handlers: { [K in keyof UpdateEvents]?: (payload: UpdateEvents[K]) => void } = {}
  let feed = ''
  let fetching: Release | null = null
  let ready: string | null = null
  let restart = false
  let restartAsked = false

  const get = async (name: string): Promise<Response> => {
    const address = new URL(name, feed).href
    const answer = await fetch(address)
    if (answer.ok) return answer
    throw new Error(`Cannot download "${address}", status ${answer.status}`)
  }

  const latest = async (): Promise<Release> => {
    const answer = await get(`latest-${platform}.json`)
    return releaseIn(await answer.json().catch(() => null), arch)
  }

  const isWhole = async (file: string, { sha512 }: Release): Promise<boolean> => {
    const hash = createHash('sha512')
    await pipeline(createReadStream(file), hash)
    return hash.digest('hex') === sha512
  }

  const download = async (file: string, { name, size }: Release): Promise<void> => {
    await rm(folder, { recursive: true, force: true })
    await mkdir(folder, { recursive: true })
    const { body } = await get(name)
    let received = 0
    const counted = async function* (chunks: AsyncIterable<Uint8Array>) {
      for await (const chunk of chunks) {
        received += chunk.length
        handlers['download-progress']?.({ percent: (received / size) * 100 })
        yield chunk
      }
    }
    await pipeline((body ?? []) as AsyncIterable<Uint8Array>, counted, createWriteStream(file))
  }

  const prepare = async (release: Release): Promise<void> => {
    const file = join(folder, release.name)
    // The file may be there from the last check, or from the last run.
    const there = await isWhole(file, release).catch(() => false)
    if (there && file === ready) return
    ready = null
    if (!there) {
      await download(file, release)
      if (!(await isWhole(file, release))) throw new Error('The downloaded update does not match its checksum')
    }
    await installer.verify(file).catch(() => {
      throw new Error('The downloaded update does not carry the signature of this application')
    })
    ready = file
  }

  const failed = (error: unknown): void => handlers.error?.(reasonOf(error))

  app.on('before-quit', () => void (restart = restartAsked))
  app.on('will-quit', () => {
    if (ready && (restart || client.installsOnQuit)) installer.install(ready, restart)
  })

  const client: AutoUpdater = {
    downloads: false,
    installsOnQuit: false,
    setFeed: ({ url }) => void (feed = url),
    on: (event, handler) => void Object.assign(handlers, { [event]: handler }),
    async check() {
      try {
        const release = fetching ?? (await latest())
        if (!isNewer(release.version, app.version)) return handlers['update-not-available']?.()
        handlers['update-available']?.({ version: release.version })
        if (fetching || !client.downloads) return
        fetching = release
        prepare(release)
          .then(() => handlers['update-downloaded']?.({ version: release.version }), failed)
          .finally(() => (fetching = null))
      } catch (error) {
        failed(error)
      }
    },
    quitAndInstall() {
      // Only this quit starts the application again: a window may refuse it, and the next one is just a quit.
      restartAsked = true
      app.quit()
      restartAsked = false
    },
  }
  return client
}
