/*
 * Attaches the diagnostics to a window of the fake runtime and emits page events by hand, so no
 * real load or crash is needed. What happened is read from the addresses that the page loaded, the
 * console lines or the failed sign-ins. There is no dev server here, so a studio load that fails
 * ends at the status page.
 */
import { expect, test } from 'vitest'
import { createFakeRuntime } from '../../lib/runtime-fake'
import { isAppSchemeUrl } from '../../lib/request-host'
import { renderStatusHtml } from './status-page'
import { createWindowDiagnostics } from './window-diagnostics'

function setUp() {
  const win = createFakeRuntime().runtime.windows.create({})
  const lines: unknown[][] = []
  const failedSignIns: string[] = []
  createWindowDiagnostics({
    devServer: null,
    isStudioUrl: isAppSchemeUrl,
    onSignInFailed: (_, url) => void failedSignIns.push(url),
    onConsole: (...line) => lines.push(line),
  })(win)
  return { page: win.page, lines, failedSignIns }
}

/**
 * The address carries the token 1-x, which the page shown must not repeat.
 */
const failure = { code: -6, text: 'ERR_FILE_NOT_FOUND', url: 'kelm-studio://app/a.example/access_token/1-x', top: true }

// Null stands for no status page: an aborted load, a frame below the top one, a clean exit.
test.each([
  ['load-failed', failure, 'Kelm Studio could not load'],
  ['load-failed', { ...failure, code: -3 }, null],
  ['load-failed', { ...failure, top: false }, null],
  ['gone', { reason: 'crashed', exitCode: 11 }, 'The studio stopped responding'],
  ['gone', { reason: 'clean-exit', exitCode: 0 }, null],
  ['bridge-failed', { script: 'bridge', message: '<b>&' }, '&lt;b&gt;&amp;'],
])('%s %j shows %j', (event, payload, words) => {
  const { page } = setUp()
  page.emit(event, payload)
  expect(page.loads).toHaveLength(words === null ? 0 : 1)
  // Without a load this is an empty string, which passes both checks below; the count above tells
  // those cases apart.
  const shown = decodeURIComponent(page.loads.join())
  expect(shown).toContain(words ?? '')
  expect(shown).not.toContain('1-x')
})

test('a cluster that does not show its sign-in page says nothing about the studio', () => {
  const { page, failedSignIns } = setUp()
  const url = 'https://a.example/login?redirect=studio&studio=login'
  // A web address outside of the studio goes to onSignInFailed, which ends the handling before a
  // status page is loaded.
  page.emit('load-failed', { code: -102, text: 'ERR_CONNECTION_REFUSED', url, top: true })
  expect([page.loads, failedSignIns]).toEqual([[], [url]])
})

test("a page's errors and warnings are logged, tagged with its cluster", () => {
  const { page, lines } = setUp()
  page.goTo('kelm-studio://app/a.example/home')
  const from = { source: 'app.js', line: 3 }
  page.emit('console', { level: 'error', text: 'broken', ...from })
  // An empty source leaves out the "(source:line)" suffix.
  page.emit('console', { level: 'warning', text: 'careful', source: '', line: 0 })
  page.emit('console', { level: 'info', text: 'quiet', ...from })
  // The tag follows the page's present address, so on the login page it is null although the
  // window was on a.example before.
  page.goTo('https://a.example/login?redirect=studio&studio=login')
  page.emit('console', { level: 'error', text: 'broken', ...from })
  expect(lines).toEqual([
    ['error', 'broken (app.js:3)', 'a.example'],
    ['warn', 'careful', 'a.example'],
    ['error', 'broken (app.js:3)', null],
  ])
})

test('a waiting page never calls itself a failure', () => {
  // The badge is passed to show that waiting wins over it.
  const html = renderStatusHtml({ waiting: true, badge: 'Failed to load', title: 'x', hint: 'y' })
  expect(html).toContain('>Waiting<')
  expect(html).not.toContain('Failed')
})
