import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, test } from 'vitest'
import { createClusterRegistry } from '../clusters/clusters'
import { recordingLog, temporaryFolder } from './test-tools'
import { createFakeRuntime } from './runtime-fake'
import { createSettings } from './settings'
import type { Logger } from './types'
import { createVault } from '../clusters/vault'

interface Store {
  read(): unknown
  write(): unknown
}

const STORES: Record<string, (path: string, log: Logger) => Store> = {
  settings(path, log) {
    const settings = createSettings({ path, log })
    return { read: () => settings.get('windows'), write: () => settings.set('windows', 1) }
  },
  clusters(path, log) {
    const registry = createClusterRegistry({ path, log })
    return { read: () => registry.list()[0] ?? null, write: () => registry.remember('a.example') }
  },
  vault(path, log) {
    const vault = createVault({ path, log, secrets: createFakeRuntime().runtime.secrets })
    return {
      read: () => vault.get('a.example'),
      write: () => vault.save({ host: 'a.example', username: '', token: 't' }),
    }
  },
}

const DAMAGED = ['', '{"records":{"a.example":', 'null', '7', '{"records":null,"values":[]}', '[']

describe.each(Object.entries(STORES))('%s', (_, open) => {
  test.each(DAMAGED)('a damaged file (%j) is reported once and never overwritten', (damaged) => {
    const folder = temporaryFolder()
    const path = join(folder, 'store.json')
    const log = recordingLog()
    writeFileSync(path, damaged)
    const store = open(path, log)
    expect([store.read(), store.read()]).toEqual([null, null])
    expect(log.lines).toHaveLength(1)
    expect(log.lines[0]).toMatch(/^warn: .*treating as empty/)

    store.write()
    expect(store.read()).not.toBeNull()
    const kept = readdirSync(folder).filter((name) => name !== 'store.json')
    expect(kept.map((name) => readFileSync(join(folder, name), 'utf8'))).toEqual([damaged])
  })

  test('without a file it is empty, without a word; the first write makes the file and its folder', () => {
    const log = recordingLog()
    const store = open(join(temporaryFolder(), 'new', 'store.json'), log)
    expect(store.read()).toBeNull()
    store.write()
    expect(store.read()).not.toBeNull()
    expect(log.lines).toEqual([])
  })

  test('a failed write is one error line, and the old document still stands', () => {
    const folder = temporaryFolder()
    const log = recordingLog()
    const path = join(folder, 'store.json')
    const store = open(path, log)
    store.write()
    const before = readFileSync(path, 'utf8')
    mkdirSync(`${path}.tmp`)
    store.write()
    expect(log.lines).toEqual([expect.stringMatching(/^error: .* could not be written: /)])
    expect(readFileSync(path, 'utf8')).toBe(before)
  })
})
