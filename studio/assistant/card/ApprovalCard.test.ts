// @vitest-environment happy-dom
import type { CardAnswer, CardBridge, CardPush, CardTicks, ShownCard } from '#libs/assistant/card'
import { createApp } from 'vue'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import ApprovalCard from './ApprovalCard.vue'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const PLAN: ShownCard = {
  tone: 'default',
  title: 'Start this plan?',
  cluster: 'a.example',
  facts: [
    { icon: 'blueprint', text: ['Blueprint: ', { name: '<b>Orders</b>' }] },
    { icon: 'draft', text: ['Nothing goes live.'], whenGranted: { icon: 'publish', text: ['It goes live.'] } },
  ],
  grant: 'Publish when ready',
  checkbox: "Don't ask next time",
  decline: 'Not now',
  approve: 'Start',
  armMs: 500,
  expiresAt: 0,
}

async function draw(card: Partial<ShownCard> = {}, answer: () => Promise<CardAnswer> = async () => ({ ok: true })) {
  document.body.innerHTML = '<div></div>'
  const answers: [approve: boolean, ticks: CardTicks][] = []
  const pushes = new Map<CardPush, () => void>()
  const listen = (name: CardPush) => (listener: () => void) => void pushes.set(name, listener)
  const done = vi.fn()
  const bridge: CardBridge = {
    load: async () => null,
    answer(...given) {
      answers.push(given)
      return answer()
    },
    size: () => {},
    done,
    onFocus: listen('onFocus'),
    onArm: listen('onArm'),
    onLeave: listen('onLeave'),
  }
  const app = createApp(ApprovalCard, { question: { ...PLAN, ...card }, bridge })
  const page = app.mount('div').$el as HTMLElement
  const wait = (ms = 0) => vi.advanceTimersByTimeAsync(ms)
  const button = (name: string) => page.querySelector<HTMLElement>(`.${name}`)!
  const press = async (name: string) => {
    button(name).click()
    await wait()
  }
  const isOff = (name: string) =>
    button(name).ariaDisabled === 'true' || button(name).getAttribute('aria-disabled') === 'true'
  const push = async (name: CardPush) => {
    pushes.get(name)!()
    await wait()
  }
  return { page, answers, done, wait, press, push, isOff }
}

test('a yes waits until the card has stood still, a no does not', async () => {
  const { answers, isOff, press, push, wait } = await draw()
  await wait(500)
  await press('yes')
  expect([answers, isOff('yes'), isOff('no')]).toEqual([[], true, false])
  await wait(40)
  expect(isOff('yes')).toBe(false)
  await push('onArm')
  await press('yes')
  await press('no')
  await press('no')
  expect(answers.map(([approve]) => approve)).toEqual([false])
})

test.each<[string, () => Promise<CardAnswer>, string, boolean, boolean]>([
  ['came too early', async () => ({ ok: false, reason: 'not-armed' }), '', true, false],
  ['came too late', async () => ({ ok: false, reason: 'gone' }), 'This question is no longer open.', true, false],
  ['got lost', () => Promise.reject(new Error()), 'That did not go through. Try again.', false, false],
])('an answer that %s can be given again as far as that makes sense', async (_, answer, problem, yesOff, noOff) => {
  const { page, isOff, press, wait } = await draw({}, answer)
  await wait(540)
  await press('yes')
  expect([page.querySelector('.is-problem')!.textContent, isOff('yes'), isOff('no')]).toEqual([problem, yesOff, noOff])
})

test('what is ticked goes along, and the card says what it changes', async () => {
  const { page, answers, press, wait } = await draw({ choices: [{ name: 'web', text: 'Web search' }] })
  const facts = () => [...page.querySelectorAll('.facts li')].map(({ textContent }) => textContent)
  expect(facts()).toEqual(['Blueprint: <b>Orders</b>', 'Nothing goes live.'])
  const ticks = [...page.querySelectorAll('input')]
  expect(ticks.map(({ checked }) => checked)).toEqual([false, false, false])
  await wait(540)
  // Of nothing there is nothing to use.
  await press('yes')
  expect(answers).toEqual([])
  for (const tick of ticks) tick.click()
  await wait()
  expect(facts()[1]).toBe('It goes live.')
  await press('yes')
  expect(answers).toEqual([[true, { dontAsk: true, publishWhenReady: true, features: ['web'] }]])
})

test.each([
  [61, ''],
  [60, 'This question closes in 60 seconds.'],
  [1, 'This question closes in 1 second.'],
  [0, ''],
])('with %i seconds left the card says "%s"', async (seconds, text) => {
  const { page } = await draw({ expiresAt: Date.now() + seconds * 1000 })
  expect(page.querySelector('.ask-end')!.textContent).toBe(text)
})

test('Escape goes back to the page, and the keys that led to the card press nothing on it', async () => {
  const { done, answers, push, wait } = await draw()
  await push('onFocus')
  await wait(100)
  expect(document.activeElement!.textContent!.trim()).toBe('Not now')
  const type = (key: string, ctrlKey = false) =>
    document.activeElement!.dispatchEvent(
      new KeyboardEvent('keydown', { key, ctrlKey, bubbles: true, cancelable: true }),
    )
  expect([type('Enter', true), done.mock.calls.length]).toEqual([false, 0])
  expect([type('Escape'), done.mock.calls.length, answers]).toEqual([false, 1, []])
})
