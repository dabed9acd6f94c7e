import { createHash } from 'node:crypto'
import { readFileSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { UpdateStatus } from '#libs/records'
import { recordingLog, temporaryFolder } from '../../lib/test-tools'
import { createFakeRuntime } from '../../lib/runtime-fake'
import { createFeedClient } from './feed-client'
import { createUpdater } from './updater'

const NAME = 'Kelm-Studio-3.10.0-x64-win.exe'
const INSTALLER = Buffer.alloc(300_000, 'installer')
const sha512 = createHash('sha512').update(INSTALLER).digest('hex')
const release = (version = '3.10.0', file = {}) =>
  JSON.stringify({ version, files: { x64: { name: NAME, sha512, size: INSTALLER.length, ...file } } })

/** How long an update may take on a busy machine, in milliseconds. */
const PATIENCE = 4000

/** The updater on a feed served here; `feed` holds what it serves, by name. */
async function updaterOnFeed() {
  const feed: Record<string, string | Buffer> = { 'latest-win32.json': release(), [NAME]: INSTALLER }
  const asked: string[] = []
  const server = createServer(({ url }, answer) => {
    const name = url!.replace('/studio/', '')
    asked.push(name)
    answer.statusCode = name in feed ? 200 : 404
    answer.end(feed[name])
  })
  await new Promise<void>((resolve) => void server.listen(0, '127.0.0.1', resolve))
  const close = () => {
    server.closeAllConnections()
    return new Promise((resolve) => void server.close(resolve))
  }
  onTestFinished(() => void close())

  const fake = createFakeRuntime()
  const folder = join(temporaryFolder(), 'updates')
  const installer = { verify: vi.fn(async () => {}), install: vi.fn() }
  const statuses: UpdateStatus[] = []
  const updater = createUpdater({
    autoUpdater: createFeedClient({ app: fake.runtime.app, platform: 'win32', arch: 'x64', folder, installer, fetch }),
    isPackaged: true,
    platform: 'win32',
    broadcast: (status) => void statuses.push(status),
    log: recordingLog(),
    feedUrl: `http://127.0.0.1:${(server.address() as AddressInfo).port}/studio/`,
  })
  updater.start()
  onTestFinished(updater.stop)
  /** Checks, and waits for the state that it comes to. */
  const checkUntil = (state: UpdateStatus['state']) => {
    updater.checkNow()
    return vi.waitFor(() => {
      expect(updater.status().state).toBe(state)
      return updater.status()
    }, PATIENCE)
  }
  return { ...fake, app: fake.runtime.app, feed, asked, close, folder, installer, statuses, updater, checkUntil }
}

test('an update is fetched, found to be whole and ours, and installed as the application quits', async () => {
  const { app, folder, installer, statuses, checkUntil } = await updaterOnFeed()
  const file = join(folder, NAME)
  await checkUntil('downloaded')
  expect(readFileSync(file).equals(INSTALLER)).toBe(true)
  expect(installer.verify.mock.calls).toEqual([[file]])
  expect(statuses.at(-2)).toMatchObject({ state: 'downloading', percent: 100 })
  await app.quit()
  expect(installer.install.mock.calls).toEqual([[file, false]])
})

test('what is there already is not fetched again, unless it was damaged', async () => {
  const { asked, folder, updater, checkUntil } = await updaterOnFeed()
  const fetched = () => asked.filter((name) => name === NAME).length
  /** A check begins only once the one before has ended. */
  const checkFor = (sign: () => void) => vi.waitFor(() => (updater.checkNow(), sign()), PATIENCE)
  await checkUntil('downloaded')
  await checkFor(() => expect(asked.length).toBeGreaterThan(3))
  expect(fetched()).toBe(1)
  writeFileSync(join(folder, NAME), 'damaged')
  await checkFor(() => expect(fetched()).toBe(2))
  await checkUntil('downloaded')
})

test('a restart that a window refused does not make the next quit one', async () => {
  const { app, runtime, installer, updater, checkUntil } = await updaterOnFeed()
  const win = runtime.windows.create({})
  await checkUntil('downloaded')
  win.page.holdsWork = true
  updater.installNow()
  await new Promise(setImmediate)
  expect(installer.install).not.toHaveBeenCalled()
  win.page.holdsWork = false
  await app.quit()
  updater.installNow()
  await new Promise(setImmediate)
  expect(installer.install.mock.calls.map(([, restart]) => restart)).toEqual([false, true])
})

test.each<[string, Record<string, string | Buffer>, string, UpdateStatus['phase']]>([
  ['another file than the feed states', { [NAME]: 'other' }, 'does not match its checksum', 'download'],
  [
    'a name that leaves the folder',
    { 'latest-win32.json': release('4.0.0', { name: '../x.exe' }) },
    'names no release',
    'check',
  ],
  ['a sign-in page in its place', { 'latest-win32.json': '<html>Sign in' }, 'names no release', 'check'],
])('%s is an error, and nothing installs', async (_, served, error, phase) => {
  const { app, feed, installer, checkUntil } = await updaterOnFeed()
  Object.assign(feed, served)
  expect(await checkUntil('error')).toMatchObject({ error: expect.stringContaining(error), phase, network: false })
  await app.quit()
  expect([installer.verify.mock.calls, installer.install.mock.calls]).toEqual([[], []])
})

test('an update without our signature is not installed', async () => {
  const { app, installer, checkUntil } = await updaterOnFeed()
  installer.verify.mockRejectedValue(new Error('Command failed'))
  expect(await checkUntil('error')).toMatchObject({ error: expect.stringContaining('signature'), phase: 'download' })
  await app.quit()
  expect(installer.install).not.toHaveBeenCalled()
})

test('an older release is none; a feed out of reach is a passing failure', async () => {
  const { feed, asked, close, checkUntil } = await updaterOnFeed()
  feed['latest-win32.json'] = release('3.2.9')
  await checkUntil('idle')
  await vi.waitFor(() => expect(asked).toEqual(['latest-win32.json']))
  await close()
  expect(await checkUntil('error')).toMatchObject({ phase: 'check', network: true })
})
