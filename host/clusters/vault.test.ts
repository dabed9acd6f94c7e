import { mkdirSync, readFileSync, rmdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { VaultStatus } from '#libs/records'
import type { Secrets } from '#runtime/types'
import { openBridge, recordingLog, temporaryFolder } from '../lib/test-tools'
import { createFakeRuntime } from '../lib/runtime-fake'
import { createVault, registerVault } from './vault'

function vaultOf(records: Record<string, unknown> = {}, secrets: Partial<Secrets> = {}) {
  const path = join(temporaryFolder(), 'sessions.json')
  writeFileSync(path, JSON.stringify({ version: 1, records }))
  const log = recordingLog()
  const vault = createVault({ path, log, secrets: { ...createFakeRuntime().runtime.secrets, ...secrets } })
  return {
    vault,
    log,
    path,
    stored: () => JSON.parse(readFileSync(path, 'utf8')) as { records: Record<string, unknown> },
  }
}

const locked = (token: string, username = 'ann') => ({
  username,
  token: Buffer.from(createFakeRuntime().runtime.secrets.encrypt(token)).toString('base64'),
})
const fails = (): never => {
  throw new Error('not supported')
}

test.each<[NodeJS.Platform, Partial<Secrets>, VaultStatus]>([
  ['darwin', { backend: fails }, { available: true, backend: null, encrypted: true }],
  ['linux', { backend: () => 'basic_text' }, { available: true, backend: 'basic_text', encrypted: false }],
  [
    'linux',
    { backend: () => 'basic_text', isRingLocked: () => true },
    { available: true, backend: 'basic_text', encrypted: false, isLocked: true },
  ],
  ['linux', { backend: fails }, { available: true, backend: null, encrypted: false }],
  ['linux', { backend: () => 'kwallet6' }, { available: true, backend: 'kwallet6', encrypted: true }],
  ['win32', { backend: () => null, available: fails }, { available: false, backend: null, encrypted: false }],
])('on %s the status tells whether tokens are protected (%#)', (platform, given, status) => {
  const secrets = { ...createFakeRuntime().runtime.secrets, ...given }
  expect(createVault({ path: '', log: recordingLog(), secrets, platform }).status()).toEqual(status)
})

test('a token rests encrypted, under its host in lower case, and never in a listing or a log line', () => {
  const { vault, log, stored } = vaultOf()
  expect(vault.save({ host: 'A.example', username: 'ann', token: '1-s3cret' })).toBe(true)
  expect(JSON.stringify([stored(), vault.list(), log.lines])).not.toContain('s3cret')
  expect(Object.keys(stored().records)).toEqual(['a.example'])
  expect(vault.get('a.EXAMPLE')).toEqual({ host: 'a.EXAMPLE', username: 'ann', token: '1-s3cret' })
})

test('without encryption nothing is stored', () => {
  const { vault, log, stored } = vaultOf({}, { available: () => false })
  expect(vault.save({ host: 'a', username: '', token: 't' })).toBe(false)
  expect([stored().records, log.lines.length]).toEqual([{}, 1])
})

test('an old key goes only when the file that stands holds nothing of it', () => {
  // A token of the old key begins with its mark.
  const old = (token: string) => Buffer.from(`old ${token}`).toString('base64')
  const isOld = (bytes: Uint8Array) => Buffer.from(bytes).toString().startsWith('old ')
  const { decrypt } = createFakeRuntime().runtime.secrets
  const open = (records: Record<string, unknown>) => {
    const dropOldKey = vi.fn(() => expect(JSON.stringify(stored())).not.toContain(old('').slice(0, 4)))
    const { vault, stored, path } = vaultOf(records, {
      outdated: isOld,
      dropOldKey,
      decrypt: (bytes) => (isOld(bytes) ? Buffer.from(bytes).toString().slice(4) : decrypt(bytes)),
    })
    return { vault, dropOldKey, path }
  }

  const { vault, dropOldKey, path } = open({ A: { username: 'ann', token: old('1') }, b: locked('2'), odd: null })
  // The disk refuses the new file.
  mkdirSync(`${path}.tmp`)
  vault.renew()
  expect(dropOldKey).not.toHaveBeenCalled()
  rmdirSync(`${path}.tmp`)
  vault.renew()
  expect(dropOldKey).toHaveBeenCalledOnce()
  // As when the process was killed after the file was written, but before the old key was dropped.
  vault.renew()
  expect(dropOldKey).toHaveBeenCalledTimes(2)
  expect(['a', 'b'].map((host) => vault.get(host))).toEqual([
    { host: 'a', username: 'ann', token: '1' },
    { host: 'b', username: 'ann', token: '2' },
  ])

  const torn = open({})
  writeFileSync(torn.path, '{"records":')
  torn.vault.renew()
  expect(torn.dropOldKey).not.toHaveBeenCalled()
})

test('older spellings of a host: read moves one, save and remove leave none behind', () => {
  const { vault, log, stored } = vaultOf({ Lab: locked('1'), LAB: locked('2'), b: locked('3') })
  expect(vault.get('lab')?.token).toBe('1')
  expect(Object.keys(stored().records).toSorted()).toEqual(['LAB', 'b', 'lab'])
  vault.save({ host: 'lab', username: '', token: '4' })
  expect(Object.keys(stored().records).toSorted()).toEqual(['b', 'lab'])

  const other = vaultOf({ Lab: locked('1'), LAB: locked('2') })
  expect([other.vault.remove('lab'), other.stored().records]).toEqual([true, {}])
  expect(other.log.lines).toEqual(['warn: vault remove for lab deleted 2 case-variant records for the same cluster'])
  expect(log.lines).toEqual([])
})

test('a record that can not be decrypted costs only its own cluster, and stays as it is', () => {
  const decrypt = (bytes: Uint8Array): string => (bytes.length > 3 ? fails() : 'fine')
  const records = { Far: locked('elsewhere'), odd: { username: 'bo' }, ok: locked('1') }
  const { vault, log, stored } = vaultOf(records, { decrypt })
  expect(['far', 'odd', 'ok'].map((host) => vault.get(host)?.token)).toEqual([undefined, undefined, 'fine'])
  expect(log.lines).toEqual([
    'warn: vault record for far could not be decrypted: not supported',
    'warn: vault record for odd could not be decrypted: the record is malformed',
  ])
  expect(Object.keys(stored().records)).toEqual(['Far', 'odd', 'ok'])
  expect(vault.list()).toHaveLength(3)
})

test('who signs out is signed out, also where there is no room for a new file', () => {
  const { vault, stored, path } = vaultOf({ 'a.example': locked('a'), 'b.example': locked('b') })
  mkdirSync(`${path}.tmp`)
  expect(vault.save({ host: 'c.example', username: '', token: 'c' })).toBe(false)
  expect(vault.remove('a.example')).toBe(true)
  expect(Object.keys(stored().records)).toEqual(['b.example'])
  rmdirSync(`${path}.tmp`)
  expect(vault.save({ host: 'c.example', username: '', token: 'c' })).toBe(true)
  expect(vault.list()).toHaveLength(2)
})

test('a host called "__proto__" or "constructor" is a host like any other', () => {
  const { vault } = vaultOf({ a: locked('1') })
  for (const host of ['__proto__', 'constructor']) {
    expect(vault.get(host)).toBeNull()
    expect(vault.save({ host, username: '', token: host })).toBe(true)
    expect(vault.get(host)?.token).toBe(host)
    expect(vault.remove(host)).toBe(true)
  }
  expect(vault.list()).toEqual([{ host: 'a', username: 'ann' }])
})

test('pages: only a deliberate sign-out forgets the conversations; a failed removal still tears down', async () => {
  const { vault } = vaultOf({ a: locked('1') })
  const { bridge, ask } = openBridge()
  const hooks = { beforeSave: vi.fn(), onSave: vi.fn(), onRemove: vi.fn() }
  const log = recordingLog()
  registerVault(bridge, { ...vault, remove: (host) => host !== 'stuck' && vault.remove(host) }, hooks, log)

  for (const session of [null, 'a', { host: 7 }, { token: 't' }]) await ask('vaultSave', session)
  expect(hooks.onSave.mock.calls).toEqual([['7']])
  expect([await ask('vaultGet', { host: 'a' }), await ask('vaultRemove', null, true)]).toEqual([null, false])

  expect(await ask('vaultRemove', 'a', 'yes')).toBe(true)
  expect(await ask('vaultRemove', 'a', true)).toBe(true)
  expect(await ask('vaultRemove', 'stuck', false)).toBe(false)
  const NOBODY = { username: '', user: '' }
  expect(hooks.onRemove.mock.calls).toEqual([
    ['a', { username: 'ann', user: '' }, { forget: false }],
    ['a', NOBODY, { forget: true }],
    ['stuck', NOBODY, { forget: false }],
  ])
  expect(log.lines).toEqual([expect.stringContaining('could not be removed')])
})
