// @vitest-environment happy-dom
import { Auth } from '#core/session/auth'
import { ClusterRest, NoAnswerError } from '#core/cluster/cluster-rest'
import { eventhub } from '#core/events/eventhub'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createApp, type App } from 'vue'
import { createMemoryHistory, createRouter } from 'vue-router'
import { restorePlanStore } from './restore-plan'
import HomeDashboard from './HomeDashboard.vue'

type Answer = unknown | ((body: never) => unknown)
let answers: Record<string, Answer>
let asked: string[]

vi.mock('#core/cluster/cluster-socket', () => ({
  ClusterSocket: {
    async request(method: string, path: string, { body }: { body?: unknown } = {}) {
      const call = `${method} ${path}`
      asked.push(call)
      const answer = answers[call]
      return typeof answer === 'function' ? answer(body) : answer
    },
  },
}))

const refuse =
  (error: string, more = {}) =>
  () => {
    throw Object.assign(new Error(error), { error, ...more })
  }
const hour = (key: number, value: number) => ({ key, key_as_string: `${key}:00`, total_sum: { value } })

let app: App
const text = () => document.body.textContent!.replaceAll(/\s+/g, ' ')
const press = (name: string) =>
  [...document.querySelectorAll('button')].find((one) => one.textContent!.trim() === name)!.click()
const sees = (part: string) => vi.waitFor(() => expect(text()).toContain(part))

async function open(): Promise<void> {
  const router = createRouter({ history: createMemoryHistory(), routes: [{ path: '/:any(.*)*', component: {} }] })
  app = createApp(HomeDashboard)
  app.use(router)
  app.mount(document.body.appendChild(document.createElement('div')))
  await vi.waitFor(() => expect(document.querySelector('.card')).not.toBeNull())
}

beforeEach(() => {
  ClusterRest.customHost = 'localhost'
  asked = []
  answers = {
    'GET users/me/restore-settings': { available: false },
    'GET twofactorauth': [{ type: 'totp' }],
    'POST blueprintactivity/search': [
      { name: 'Ines <b>Duarte</b>', user_guid: 'u', blueprints: [{ guid: 'g1', title: '<img src=x>', last_time: 1 }] },
      { name: 'Nobody', blueprints: [{ guid: 'g2', title: 'Unowned' }] },
      null,
    ],
    'POST _system/hints/search': [{ warning_type: 'huge_payload', count: 1, _meta: { guid: 'h/1' } }],
    'POST blueprintchanges/search': [
      { type: 'updated', blueprint_title: 'New', blueprint_old_title: 'Old', blueprint_guid: 'g3' },
      { type: 'updated', message: 'moved some blocks' },
    ],
    'POST _system/cluster_stats/hour': ({ metric }: { metric: string }) =>
      metric === 'http_requests' ? [hour(1, 10), hour(2, 20)] : [hour(2, 3), hour(9, 99)],
  }
  restorePlanStore.invalidate()
})
afterEach(() => {
  app.unmount()
  document.body.innerHTML = ''
  vi.useRealTimers()
})

test('the chart comes with the warning above it; a late one stands there only when it is asked for', async () => {
  const { 'POST _system/hints/search': hints } = answers
  let answer: (found: unknown) => void = () => {}
  answers['POST _system/hints/search'] = () => new Promise((resolve) => (answer = resolve))
  const chart = () => document.querySelector('.traffic')
  vi.useFakeTimers()
  const opening = open()
  await vi.advanceTimersByTimeAsync(2900)
  expect(chart()).toBeNull()
  await vi.advanceTimersByTimeAsync(200)
  expect(chart()).not.toBeNull()
  await opening
  answer(hints)
  await sees('Detected Abnormalities')
  expect(document.querySelector('.issue')).toBeNull()
  press('Detected Abnormalities Show')
  await sees('Should shrink queue payloads')
  expect(text()).not.toContain('Show')
  expect(text()).toMatch(/Detected Abnormalities.*HTTP Traffic/)
  app.unmount()
  answers['POST _system/hints/search'] = hints
  await open()
  expect(text()).toMatch(/Detected Abnormalities.*HTTP Traffic/)
})

test('what the cluster sends is shown as text, and a guid is one part of an address', async () => {
  await open()
  for (const part of ['<img src=x>', 'Ines <b>Duarte</b>', 'Renamed to: New', 'Moved some blocks', 'detected once']) {
    await sees(part)
  }
  expect(document.querySelector('img, td b')).toBeNull()
  expect(text()).not.toContain('Unowned')
  expect(document.querySelector<HTMLAnchorElement>('.issue')!.href).toMatch(/\/localhost\/system-issues\/h%2F1$/)
  const histories = [...document.querySelectorAll('.activity-badge')].map((badge) => badge.getAttribute('href'))
  expect(histories.slice(-2)).toEqual(['/localhost/history/g3/blueprint', null])
})

test('a card that fails says so alone, and loads when asked again or when the connection is back', async () => {
  const { 'POST blueprintactivity/search': people, 'POST _system/hints/search': hints } = answers
  answers['POST blueprintactivity/search'] = refuse('INTERNAL_ERROR')
  answers['POST _system/hints/search'] = refuse('INTERNAL_ERROR')
  await open()
  for (const part of ["Couldn't load the active developers", "Couldn't check for abnormalities", 'Renamed to: New']) {
    await sees(part)
  }
  expect(text()).not.toContain('No active developers')
  answers['POST _system/hints/search'] = hints
  press('Try again')
  await sees('Should shrink queue payloads')
  answers['POST blueprintactivity/search'] = people
  eventhub.emit('site:online')
  await sees('Ines <b>Duarte</b>')
})

test('abnormalities that can no longer be read stay, with a word that they are old', async () => {
  await open()
  answers['POST _system/hints/search'] = refuse('INTERNAL_ERROR')
  eventhub.emit('site:online')
  await sees('Detected Abnormalities Not up to date')
  expect(text()).toContain('Should shrink queue payloads')
})

test('the warning about a missing second factor stands in place of the abnormalities', async () => {
  answers['GET twofactorauth'] = []
  await open()
  await sees('Two-factor Authentication Required')
  expect(text()).not.toContain('Detected Abnormalities')
})

test('a second factor that is known late to be missing takes the place of the abnormalities when asked for', async () => {
  let answer: (methods: unknown) => void = () => {}
  answers['GET twofactorauth'] = () => new Promise((resolve) => (answer = resolve))
  vi.useFakeTimers()
  const opening = open()
  await vi.advanceTimersByTimeAsync(3100)
  await opening
  answer([])
  await sees('Two-factor Authentication Required Show')
  expect(document.querySelector('.issue')).not.toBeNull()
  press('Two-factor Authentication Required Show')
  await sees('setting up 2FA methods')
  expect(document.querySelector('.issue')).toBeNull()
})

test('the activity is read again half a minute after each answer, until the page is left', async () => {
  vi.useFakeTimers()
  await open()
  const reads = () => asked.filter((call) => call === 'POST blueprintactivity/search').length
  await vi.advanceTimersByTimeAsync(29_000)
  expect(reads()).toBe(1)
  answers['POST blueprintactivity/search'] = refuse('INTERNAL_ERROR')
  await vi.advanceTimersByTimeAsync(31_000)
  expect([reads(), text().includes('Ines')]).toEqual([3, true])
  // A notice among the rows would move them under the pointer.
  expect([text().includes('Not up to date'), document.querySelector('.notice')]).toEqual([true, null])
  app.unmount()
  await vi.advanceTimersByTimeAsync(90_000)
  expect(reads()).toBe(3)
})

test('an open offer to restore the account goes before everything else', async () => {
  Auth.user = { username: 'robin' }
  const executed = Date.now() - 2 * 86_400_000
  const restores = { settings_regained: ['is_root_user'], scopes_dropped: ['orders_view'], scopes_incomplete: true }
  const plan = { available: true, revision: { by: 'robin', executed }, restores }
  answers['GET users/me/restore-settings'] = plan
  answers['POST users/me/restore-settings'] = refuse('REFUSED', { reason: 'RESTORE_PLAN_CHANGED' })
  await open()
  expect(text()).not.toContain('Recent Blueprint Activities')
  await sees('Changed 2 days ago. Only a change you made yourself, within the last 7 days')
  for (const part of ['Cluster Admin', 'orders view', 'This is a rewind', 'Access scopes will be left as they are']) {
    expect(text()).toContain(part)
  }
  expect(asked).toEqual(['GET users/me/restore-settings'])

  press('Restore these settings')
  await sees('Review the new proposal and confirm again.')
  await sees('Not now')
  answers['GET users/me/restore-settings'] = {}
  press('Restore these settings')
  await sees('Nothing was restored')
  press('Continue')
  await sees('Renamed to: New')
  expect(asked.filter((call) => call === 'GET twofactorauth')).toHaveLength(1)
})

test('a lost answer leaves the offer standing, and a restored account may sign out', async () => {
  answers['GET users/me/restore-settings'] = { available: true }
  answers['POST users/me/restore-settings'] = () => {
    throw new NoAnswerError()
  }
  await open()
  await sees('Changed recently')
  press('Restore these settings')
  await sees('The cluster did not answer.')
  let sent: unknown
  answers['POST users/me/restore-settings'] = (body: unknown) => void (sent = body)
  press('Restore these settings')
  await sees('Account settings restored')
  expect(sent).toEqual({ revision_executed: 0 })
})
