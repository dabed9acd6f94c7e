import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import type { Site } from './site'

/** A write of a few megabytes, only after a change: often enough to lose nothing, too seldom to be felt. */
const EVERY = 1000
/** The cluster answers nobody meanwhile: with much data it writes more seldom, and stays at work nine tenths of the time. */
const REST_PER_WRITE = 9

/**
 * Keeps the clusters' data in one file, so that what operators change outlives the server and its sudden end.
 * The answer writes what is new and stops.
 */
export function keepIn(file: string, sites: ReadonlyMap<string, Site>): () => void {
  const stores = () => [...sites.values()].map(({ cluster }) => cluster.store)
  const stateOf = () => stores().map((store) => ({ store, writes: store.writes }))
  const saved = read(file)
  let sound = saved !== null
  for (const [host, site] of sites) if (saved && host in saved) sound = site.cluster.store.load(saved[host]) && sound
  if (!sound && existsSync(file)) setAside(file)

  let written = stateOf()
  let failed = false
  function save(): void {
    const state = stateOf()
    if (state.every(({ store, writes }, i) => written[i]?.store === store && written[i]?.writes === writes)) return
    try {
      mkdirSync(dirname(file), { recursive: true })
      const data = [...sites].map(([host, { cluster }]) => [host, cluster.store.snapshot()])
      writeFileSync(`${file}.new`, JSON.stringify(Object.fromEntries(data)))
      renameSync(`${file}.new`, file)
      written = state
      failed = false
    } catch (error) {
      if (!failed) console.error('The data could not be written, trying again:', error)
      failed = true
    }
  }

  let timer = setTimeout(saveAndRest, EVERY)
  function saveAndRest(): void {
    const began = performance.now()
    save()
    timer = setTimeout(saveAndRest, Math.max(EVERY, REST_PER_WRITE * (performance.now() - began)))
  }
  return () => {
    clearTimeout(timer)
    save()
  }
}

function read(file: string): Record<string, unknown> | null {
  try {
    const data: unknown = JSON.parse(readFileSync(file, 'utf8'))
    return typeof data === 'object' ? (data as Record<string, unknown> | null) : null
  } catch {
    return null
  }
}

function setAside(file: string): void {
  const other = `${file}.unreadable-${Date.now()}`
  renameSync(file, other)
  console.error(`The kept data cannot be read. It now lies in ${other}; the cluster starts afresh.`)
}
