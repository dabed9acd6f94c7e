import { chmodSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { AboutFacts, DebugLogReport } from '#libs/records'
import { createHostBridge } from '../../lib/bridge'
import { recordingLog, temporaryFolder } from '../../lib/test-tools'
import { APP_ORIGIN, isAppSchemeUrl } from '../../lib/request-host'
import { createFakeRuntime, senderOf } from '../../lib/runtime-fake'
import { createDebugLog } from './debug-log'
import { registerDebugLog } from './register'
import { buildReport } from './report'

const NOW = Date.UTC(2031, 0, 2, 3, 4, 5)
const now = () => NOW
const ABOUT: AboutFacts = {
  version: '3.3.0',
  packaged: false,
  platform: 'linux',
  arch: 'x64',
  osVersion: null,
  runtime: '20.1',
  webEngine: null,
  scriptEngine: '11',
}
const bodyOf = ({ text }: DebugLogReport): string[] =>
  text
    .slice(text.indexOf('\n\n') + 2)
    .split('\n')
    .slice(0, -1)
    .map((line) => line.replace(/^\S+ /, ''))

test('each cluster gets its own lines and those of the application, and never the name of another', () => {
  const log = createDebugLog({ now, home: '/home/op' })
  log.push('renderer', 'error', 'failed at b.example from /home/op/x', 'A.example')
  log.push('renderer', 'warn', 'of b', 'b.example')
  log.push('vault', 'info', 'status: fine')
  log.push('cluster-probe', 'info', 'probe failed for b.example')
  log.push('sync', 'info', 'started')
  log.push('sync', 'info', 'a.example is done')
  log.push('sync', 'info', 'a.example after b.example')
  const reportOf = (host: string | null) => buildReport({ entries: log.entries(), host, hosts: log.hosts(), now })

  expect(bodyOf(reportOf('a.example'))).toEqual([
    '[renderer:error] failed at [another cluster] from ~/x',
    '[vault:info] status: fine',
    '[sync:info] a.example is done',
  ])
  expect(bodyOf(reportOf('B.example'))).toEqual([
    '[renderer:warn] of b',
    '[vault:info] status: fine',
    '[cluster-probe:info] probe failed for b.example',
  ])
  expect(reportOf(null)).toMatchObject({ lines: 1, withheld: 6, empty: false })
})

test('the header says what the report is and what it leaves out', () => {
  const log = createDebugLog({ now, max: 1 })
  const hidden = "Credentials, e-mail addresses, query strings, the home folder and other clusters' names are hidden."
  expect(buildReport({ entries: log.entries(), trimmed: log.trimmed(), now }).text).toBe(
    'Kelm Studio debug log\nMade 2031-01-02T03:04:05.000Z, 0 lines\n' +
      `Only this cluster's lines and the app's own. ${hidden}\n\n`,
  )
  log.push('sync', 'info', 'old')
  log.push('vault', 'info', 'new')
  const report = buildReport({ entries: log.entries(), about: ABOUT, trimmed: log.trimmed(), now })
  expect(report.text).toContain(
    'Kelm Studio 3.3.0, development build\nSystem: linux x64\nRuntime: Node 20.1, V8 11\n' +
      'Made 2031-01-02T03:04:05.000Z, 1 line, the newest only\n',
  )
  expect(report.chars).toBe(report.text.length)
})

test('a full log makes a report of the newest lines that fit, each cut once', () => {
  const log = createDebugLog({ now })
  for (let count = 1; count <= 2001; count++) log.push('vault', 'info', `${count} ${'word '.repeat(1000)}`)
  expect([log.entries().length, log.trimmed()]).toEqual([2000, true])
  const report = buildReport({ entries: log.entries(), now })
  expect(report.chars).toBeGreaterThan(119_000)
  expect(report.chars).toBeLessThan(121_000)
  expect(bodyOf(report).at(-1)).toMatch(/^\[vault:info\] 2001 word .* \.\.\. \(4405 more characters\)$/)
})

function desktop() {
  const { runtime, ask } = createFakeRuntime()
  const folder = temporaryFolder()
  const path = join(folder, 'log.txt')
  const log = recordingLog()
  const debugLog = createDebugLog({ now })
  const bridge = createHostBridge({
    bridge: runtime.bridge,
    isStudioUrl: isAppSchemeUrl,
    recordOf: () => ({ kind: 'studio', cluster: null }),
    logger: () => log,
  })
  const dialog = { path: path as string | null, asked: [] as unknown[] }
  const save = async (...asked: unknown[]) => {
    dialog.asked = asked
    debugLog.push('vault', 'info', 'while the dialog stands')
    return dialog.path
  }
  const savedHosts = () => ['gone.example']
  registerDebugLog(bridge, {
    debugLog,
    aboutFor: () => ABOUT,
    home: '/home/op',
    savedHosts,
    dialogs: { save },
    windows: runtime.windows,
    log,
    now,
  })
  const win = runtime.windows.create({})
  void win.page.load(`${APP_ORIGIN}/a.example/home`)
  return { ask, from: senderOf(win.page), win, log, debugLog, dialog, folder, path }
}

test('a page reads and saves the log of its own cluster only', async () => {
  const { ask, from, log, debugLog } = desktop()
  debugLog.push('renderer', 'error', 'on gone.example', 'a.example')
  expect(await ask(from, 'debugLogPreview', 'A.example')).toMatchObject({
    lines: 1,
    text: expect.stringContaining('on [another cluster]'),
  })
  expect(await ask(from, 'debugLogPreview', 'b.example')).toBeNull()
  expect(await ask(from, 'debugLogSave', 'b.example')).toBe(false)
  expect(log.lines).toEqual([
    `warn: refused a debug log preview for b.example from ${APP_ORIGIN}/a.example/home`,
    `warn: refused a debug log save for b.example from ${APP_ORIGIN}/a.example/home`,
  ])
})

test('what is saved is what could be reviewed, readable by its owner alone', async () => {
  const { ask, from, win, log, debugLog, dialog, folder, path } = desktop()
  debugLog.push('vault', 'info', 'before')
  // The dialog of some systems makes the chosen file itself.
  writeFileSync(path, '')
  chmodSync(path, 0o644)
  const { text } = (await ask(from, 'debugLogPreview', 'a.example')) as DebugLogReport
  expect(await ask(from, 'debugLogSave', 'a.example')).toBe(true)
  expect(readFileSync(path, 'utf8')).toBe(text)
  expect([statSync(path).mode & 0o777, readdirSync(folder)]).toEqual([0o600, ['log.txt']])
  expect(dialog.asked).toEqual([
    { name: 'Kelm-Studio-log-2031-01-02-0304.txt', filters: [{ name: 'Text', extensions: ['txt'] }] },
    win,
  ])

  dialog.path = null
  expect([await ask(from, 'debugLogSave', 'a.example'), log.lines]).toEqual([false, []])
  dialog.path = join(folder, 'missing', 'log.txt')
  expect(await ask(from, 'debugLogSave', 'a.example')).toBe(false)
  expect(log.lines).toEqual([expect.stringMatching(/^warn: could not save the debug log: ENOENT/)])
})
