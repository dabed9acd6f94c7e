import { spawn } from 'node:child_process'
import { once } from 'node:events'
import {
  chmodSync,
  chownSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { connect, createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { build } from 'rolldown'
import { expect, onTestFinished, test, vi } from 'vitest'
import { takeLock } from './instance-lock'

const MODULE = join(import.meta.dirname, 'instance-lock.ts')

function newFolder() {
  const folder = mkdtempSync(join(tmpdir(), 'kelm-lock-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  return folder
}

test('the second start hands its arguments over and gets no lock', async () => {
  // The folder's path is longer than a socket's address may be.
  const folder = join(newFolder(), 'x'.repeat(process.platform === 'linux' ? 200 : 1))
  const handedOver = vi.fn<(argv: string[]) => void>()
  const first = await takeLock(folder, [], handedOver)
  expect(await takeLock(folder, ['kelm://plant.example/home'], () => {})).toBeNull()
  await vi.waitFor(() => expect(handedOver).toHaveBeenCalledExactlyOnceWith(['kelm://plant.example/home']))

  first!.release()
  const next = await takeLock(folder, [], () => {})
  expect(next).not.toBeNull()
  next!.release()
})

test.skipIf(process.platform === 'win32')('a studio that stands still is named, not waited for', async () => {
  const folder = newFolder()
  mkdirSync(join(folder, 'lock'))
  symlinkSync('still', join(folder, 'lock', '1'))
  const still = createServer({ allowHalfOpen: true }).listen(join(folder, 'lock', 'still'))
  const reached = once(still, 'connection')
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  onTestFinished(() => {
    vi.useRealTimers()
    still.close()
  })
  const second = expect(takeLock(folder, [], () => {})).rejects.toThrow('does not answer')
  await reached
  vi.runAllTimers()
  await second
})

test.skipIf(process.platform === 'win32')('no other user reaches the lock, and nobody can flood it', async () => {
  const folder = newFolder()
  mkdirSync(join(folder, 'lock'))
  for (const open of [folder, join(folder, 'lock')]) chmodSync(open, 0o777)
  const handedOver = vi.fn<(argv: string[]) => void>()
  const lock = await takeLock(folder, [], handedOver)
  expect([folder, join(folder, 'lock')].map((path) => statSync(path).mode & 0o777)).toEqual([0o700, 0o700])

  const name = readdirSync(join(folder, 'lock')).find((entry) => entry.startsWith('s'))!
  const flood = connect(join(folder, 'lock', name))
  flood.on('error', () => {}).end(JSON.stringify(['x'.repeat(2 ** 21)]))
  await new Promise((resolve) => flood.on('close', resolve))
  expect(handedOver).not.toHaveBeenCalled()
  lock!.release()
})

test.skipIf(process.platform === 'win32')('a lock that is a link to another folder leaves that alone', async () => {
  const [folder, shared] = [newFolder(), newFolder()]
  // The file is named like the link of an old lock.
  writeFileSync(join(shared, '7'), 'work')
  chmodSync(shared, 0o755)
  symlinkSync(shared, join(folder, 'lock'))
  const lock = await takeLock(folder, [], () => {})
  expect(lstatSync(join(folder, 'lock')).isDirectory()).toBe(true)
  expect([readdirSync(shared), statSync(shared).mode & 0o777]).toEqual([['7'], 0o755])
  lock!.release()
})

test('a file where the lock should be keeps nobody from starting', async () => {
  const folder = newFolder()
  writeFileSync(join(folder, 'lock'), '')
  const lock = await takeLock(folder, [], () => {})
  expect(lock).not.toBeNull()
  lock!.release()
})

// Only root can give files to others.
test.runIf(process.getuid?.() === 0)('what another user left in the data folder is not used', async () => {
  const folder = newFolder()
  mkdirSync(join(folder, 'browser'))
  for (const name of ['secrets.key', 'browser/Preferences', 'settings.json']) writeFileSync(join(folder, name), '')
  for (const name of ['secrets.key', 'browser']) chownSync(join(folder, name), 12345, 12345)
  for (const start of ['first', 'second']) {
    const log = vi.fn<(text: unknown) => void>()
    const lock = await takeLock(folder, [], () => {}, log)
    lock!.release()
    expect(log).toHaveBeenCalledTimes(start === 'first' ? 2 : 0)
    expect(readdirSync(folder).map((name) => name.replace(/\d+$/, '#'))).toEqual([
      'browser.of-another-user-#',
      'lock',
      'secrets.key.of-another-user-#',
      'settings.json',
    ])
  }
})

test('after a kill, one of many starts at the same moment gets the lock and hears of all others', async () => {
  const folder = newFolder()
  const file = join(newFolder(), 'lock.mjs')
  await build({ input: MODULE, platform: 'node', output: { file }, logLevel: 'warn' })
  const start = (name: string) => {
    const script = `
      const { takeLock } = await import(${JSON.stringify(file)})
      const lock = await takeLock(${JSON.stringify(folder)}, ['${name}'], ([other]) => console.log(other))
      if (lock) setInterval(() => {}, 1000)
      console.log(lock ? 'locked' : 'handed over')`
    const child = spawn(process.execPath, ['--input-type=module', '-e', script], {
      stdio: ['ignore', 'pipe', 'inherit'],
    })
    onTestFinished(() => void child.kill('SIGKILL'))
    const said: string[] = []
    child.stdout.setEncoding('utf8').on('data', (text: string) => said.push(...text.trim().split('\n')))
    return { child, said }
  }

  for (const round of ['a', 'b']) {
    const starts = Array.from({ length: 8 }, (_, i) => start(round + i))
    await vi.waitFor(() => expect(starts.every(({ said }) => said.length > 0)).toBe(true), 15_000)
    const winners = starts.filter(({ said }) => said.includes('locked'))
    expect(winners).toHaveLength(1)
    await vi.waitFor(() => expect(winners[0]!.said).toHaveLength(8))
    winners[0]!.child.kill('SIGKILL')
    await once(winners[0]!.child, 'exit')
  }
  expect(readdirSync(join(folder, 'lock'))).toHaveLength(2)
})
