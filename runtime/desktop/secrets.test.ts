import { existsSync, mkdirSync, mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { createSecrets, keyFile } from './secrets'
import type { KeyPlace } from './secrets'

const noLog = () => {}
const fakeRing = (): KeyPlace => {
  let kept: string | null = null
  return { read: async () => kept, write: async (value) => void (kept = value) }
}

test('secrets outlive a keyring that comes and goes', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'kelm-secrets-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const file = join(folder, 'secrets.key')
  const ring = fakeRing()
  const start = async (hasRing: boolean) => {
    const open = async () => {
      if (!hasRing) throw new Error('no storage access')
      return ring
    }
    const { secrets, ready } = createSecrets({ ring: open, file: keyFile(file), backend: 'secret_service' })
    await ready(noLog)
    return secrets
  }

  const bare = await start(false)
  expect([bare.available(), bare.backend()]).toEqual([true, 'basic_text'])
  expect(statSync(file).mode & 0o777).toBe(0o600)
  const early = bare.encrypt('früh')

  const ringed = await start(true)
  expect([ringed.backend(), ringed.decrypt(early)]).toEqual(['secret_service', 'früh'])
  const late = ringed.encrypt('spät')
  expect([early, late].map(ringed.outdated)).toEqual([true, false])
  expect([bare.isLocked(early), bare.isLocked(late), ringed.isLocked(late)]).toEqual([false, true, false])
  bare.dropOldKey()
  expect(bare.decrypt(early)).toBe('früh')
  ringed.dropOldKey()
  expect(existsSync(file)).toBe(false)
  expect(() => ringed.decrypt(early)).toThrow('the key of this secret is not there')
  expect(() => bare.decrypt(late)).toThrow('the key of this secret is not there')
  expect((await start(true)).decrypt(late)).toBe('spät')

  late[late.length - 1]! ^= 1
  expect(() => ringed.decrypt(late)).toThrow()
})

test.each([
  ['NoStorageAccess', true],
  ['PlatformFailure', false],
])('a keyring that fails with %s is locked: %s', async (code, isLocked) => {
  const folder = mkdtempSync(join(tmpdir(), 'kelm-secrets-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const ring = () => Promise.reject(Object.assign(new Error('no key'), { code }))
  const { secrets, ready } = createSecrets({ ring, file: keyFile(join(folder, 'secrets.key')), backend: null })
  await ready(noLog)
  expect([secrets.isRingLocked(), secrets.backend()]).toEqual([isLocked, 'basic_text'])
})

test.each(['file', 'folder'])('a damaged key %s gives way to a new one', async (kind) => {
  const folder = mkdtempSync(join(tmpdir(), 'kelm-secrets-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const file = join(folder, 'secrets.key')
  if (kind === 'file') writeFileSync(file, 'garbage')
  else mkdirSync(file)
  const start = async () => {
    const { secrets, ready } = createSecrets({ ring: () => Promise.reject(), file: keyFile(file), backend: null })
    await ready(noLog)
    return secrets
  }
  const kept = (await start()).encrypt('token')
  expect((await start()).decrypt(kept)).toBe('token')
})
