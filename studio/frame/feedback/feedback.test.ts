// @vitest-environment happy-dom
import { createApp, nextTick, type App } from 'vue'
import { createMemoryHistory, createRouter } from 'vue-router'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { ClusterRest } from '#core/cluster/cluster-rest'
import { ClusterSocket, NoAnswerError } from '#core/cluster/cluster-socket'
import { eventhub } from '#core/events/eventhub'
import { createFeedbackLog } from './feedback-log'
import { buildFeedbackPayload, charsNeeded, isComplete, sizeLabel } from './feedback-payload'
import FeedbackModal from './FeedbackModal.vue'

const parts = {
  type: 'bug' as const,
  subject: ' Subject ',
  message: 'A long message',
  includeContext: true,
  path: '/a.example/home',
  host: 'a.example',
  appVersion: '3.3.0',
  blueprintTitle: 'Intake',
  debugLog: ' line\n',
}

test('the record holds what was written and only what was agreed to', () => {
  const written = { type: 'bug', subject: ' Subject ', message: 'A long message' }
  expect(buildFeedbackPayload(parts)).toEqual({
    ...written,
    context: { path: '/a.example/home', hostname: 'a.example', app_version: '3.3.0' },
    blueprint_title: 'Intake',
    debug_logs: ' line\n',
  })
  const bare = { ...parts, includeContext: false, blueprintTitle: '', debugLog: ' \n' }
  expect(buildFeedbackPayload(bare)).toEqual(written)
  const { context } = buildFeedbackPayload({ ...bare, includeContext: true, appVersion: '' })
  expect(context).toEqual({ path: '/a.example/home', hostname: 'a.example' })
})

test('a message needs eleven characters', () => {
  expect(['', '   ', ' a ', '1234567890 ', '12345678901'].map(charsNeeded)).toEqual([0, 0, 10, 1, 0])
  const complete = (subject: string, message: string) => isComplete({ type: 'bug', subject, message })
  expect([complete('s', '12345678901'), complete(' ', '12345678901'), complete('s', '1234567890 ')]).toEqual([
    true,
    false,
    false,
  ])
  expect([1023, 1024, 1536].map(sizeLabel)).toEqual(['1023 bytes', '1 KB', '2 KB'])
})

test('of the debug log only the answer to the last question counts', async () => {
  const answers: ((text: string) => void)[] = []
  const ask = () => new Promise((resolve) => answers.push((text) => resolve({ text })))
  vi.stubGlobal('kelmDesktop', { debugLogPreview: ask })
  const log = createFeedbackLog()
  log.toggle(true)
  void log.load()
  answers[1]!('new')
  answers[0]!('old')
  await vi.waitFor(() => expect(log.textToSend()).toBe('new'))
  void log.load()
  log.toggle(false)
  answers[2]!('late')
  await new Promise((resolve) => setTimeout(resolve))
  expect([log.state, log.textToSend()]).toEqual(['idle', null])
  vi.unstubAllGlobals()
})

let app: App
let fail: (error: Error) => void
let succeed: (answer: unknown) => void
const field = () => document.querySelector('textarea')
async function open(): Promise<void> {
  eventhub.emit('feedback-modal:open', { blueprint_title: 'Intake' })
  await nextTick()
}
async function write(text: string): Promise<void> {
  for (const input of [document.querySelector('input')!, field()!]) {
    input.value = text
    input.dispatchEvent(new Event('input'))
  }
  await nextTick()
}
async function send(): Promise<void> {
  const asked = vi.mocked(ClusterSocket.request).mock.calls.length
  document.querySelector('form')!.dispatchEvent(new Event('submit', { cancelable: true }))
  await vi.waitFor(() => expect(vi.mocked(ClusterSocket.request).mock.calls.length).toBe(asked + 1))
}

beforeEach(() => {
  ClusterRest.customHost = 'a.example'
  vi.spyOn(console, 'error').mockImplementation(() => {})
  vi.spyOn(ClusterSocket, 'request').mockImplementation(
    () => new Promise((resolve, reject) => ([succeed, fail] = [resolve as typeof succeed, reject])),
  )
  const page = { render: () => null }
  const router = createRouter({ history: createMemoryHistory(), routes: [{ path: '/:all(.*)*', component: page }] })
  app = createApp(FeedbackModal).use(router)
  app.mount(document.body.appendChild(document.createElement('div')))
})
afterEach(() => {
  app.unmount()
  document.body.replaceChildren()
})

test('feedback that fails after its dialog was closed says so, and its text waits in the next form', async () => {
  const told = vi.fn()
  eventhub.on('notifications:open', told)
  await open()
  await write('The canvas flickers')
  await send()
  document.querySelector('.scrim')!.dispatchEvent(new MouseEvent('mousedown'))
  await nextTick()
  expect(field()).not.toBeNull()
  document.querySelector<HTMLElement>('[aria-label=Close]')!.click()
  await nextTick()
  expect(field()).toBeNull()
  fail(new NoAnswerError())
  await vi.waitFor(() => expect(told).toHaveBeenCalledOnce())
  // Without an answer it may have arrived.
  expect(String(told.mock.calls[0]![0].body)).toContain('may not have been sent')
  eventhub.off('notifications:open', told)

  await open()
  expect(field()!.value).toBe('The canvas flickers')
  await send()
  succeed({})
  await vi.waitFor(() => expect(document.body.textContent).toContain('Thank you'))
  await open()
  expect(field()!.value).toBe('')
})

test('what was typed is still there after a look elsewhere', async () => {
  await open()
  await write('The canvas flickers')
  document.querySelector<HTMLElement>('[aria-label=Close]')!.click()
  await nextTick()
  await open()
  expect(field()!.value).toBe('The canvas flickers')
})
