import {
  appendFileSync,
  existsSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { dirname } from 'node:path'
import type { Site } from './site'
import type { Store, Write } from './store'

const LOOK_EVERY_MS = 1000
/** The bytes of changes after which all is written anew. That stops the cluster for a moment, and wears the disk. */
const MOST_CHANGES = 2 ** 24

type Change = [host: string, write: Write]

/**
 * Keeps the clusters' data, so that what operators change outlives the server and its sudden end: everything in one
 * file, and beside it each write since then, before anybody hears that it was taken. The answer ends it.
 */
export function keepIn(file: string, sites: ReadonlyMap<string, Site>): () => void {
  const changes = `${file}.changes`
  const whole = `${file}.new`
  let followed: Store[] = []
  /** Some data is in neither file: it is new, the clusters were reset, or the disk was full. */
  let isMissing = !load()
  let hasFailed = false

  function load(): boolean {
    if (!existsSync(file)) return false
    try {
      const saved = JSON.parse(readFileSync(file, 'utf8')) as Record<string, unknown>
      for (const [host, { cluster }] of sites)
        if (host in saved && !cluster.store.load(saved[host])) throw new Error(`No data of ${host}`)
    } catch {
      setAside(file)
      return false
    }
    if (existsSync(changes)) readFileSync(changes, 'utf8').split('\n').forEach(repeat)
    return true
  }

  function repeat(line: string): void {
    try {
      const [host, write] = JSON.parse(line) as Change
      sites.get(host)?.cluster.store.repeat(write)
    } catch {
      // Half a line, as a full disk leaves it.
    }
  }

  function note(change: Change): void {
    try {
      // The line break comes first, so that half a line spoils no other.
      appendFileSync(changes, `\n${JSON.stringify(change)}`)
    } catch {
      isMissing = true
    }
  }

  function look(): void {
    const stores = [...sites.values()].map(({ cluster }) => cluster.store)
    if (stores.some((store, i) => store !== followed[i])) {
      isMissing ||= followed.length > 0
      followed = stores
      for (const [host, { cluster }] of sites) cluster.store.follow((write) => note([host, write]))
    }
    if (isMissing || (statSync(changes, { throwIfNoEntry: false })?.size ?? 0) > MOST_CHANGES) save()
  }

  function save(): void {
    try {
      mkdirSync(dirname(file), { recursive: true })
      const data = [...sites].map(([host, { cluster }]) => [host, cluster.store.snapshot()])
      // Flushed, or a power failure could leave the name on an empty file.
      writeFileSync(whole, JSON.stringify(Object.fromEntries(data)), { flush: true })
      renameSync(whole, file)
      rmSync(changes, { force: true })
      isMissing = hasFailed = false
    } catch (error) {
      rmSync(whole, { force: true })
      if (!hasFailed) console.error('The data could not be written, trying again:', error)
      isMissing = hasFailed = true
    }
  }

  look()
  const timer = setInterval(look, LOOK_EVERY_MS)
  return () => {
    clearInterval(timer)
    look()
  }
}

function setAside(file: string): void {
  const other = `${file}.unreadable-${Date.now()}`
  renameSync(file, other)
  console.error(`The kept data cannot be read. It now lies in ${other}; the cluster starts afresh.`)
}
