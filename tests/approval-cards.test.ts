import { join } from 'node:path'
import type { Frame, Page } from 'playwright-core'
import { afterAll, afterEach, beforeAll, expect, it } from 'vitest'
import type { ApprovalDecision, ApprovalSlot } from '#libs/assistant/approvals'
import type { Win } from '#runtime/types'
import { createApprovalCards, type ApprovalCards } from '../host/assistant/approvals'
import { createApprovals } from '../host/assistant/approvals/ledger'
import { createAppScheme } from '../host/desktop/windows/app-scheme'
import { createPages } from '../host/desktop/windows/pages'
import { createHostBridge } from '../host/lib/bridge'
import { createLogger } from '../host/lib/logger'
import { APP_ORIGIN, isAppSchemeUrl } from '../host/lib/request-host'
import { startRuntime } from '../runtime/testing'
import { askingCard } from './support/cards'
import { until } from './support/studio'

// Cards over a page that would like to answer in the operator's place.
const CLUSTER = 'live.example'
const PAGE = `/${CLUSTER}/home`
const SLOT: ApprovalSlot = { x: 20, bottom: 500, width: 400, room: 400 }

let studio: Awaited<ReturnType<typeof startRuntime>>
let look: Awaited<ReturnType<typeof studio.inspect>>
let cards: ApprovalCards
let win: Win
let page: Frame
let top: Page
const approvals = createApprovals()

beforeAll(async () => {
  studio = await startRuntime()
  look = await studio.inspect()
  const { runtime } = studio
  const files = createAppScheme(join(import.meta.dirname, '../dist'))
  const body = Buffer.from('<!doctype html><textarea autofocus>Hello</textarea>')
  runtime.net.serve(async (url) =>
    new URL(url).pathname === PAGE ? { status: 200, headers: { 'Content-Type': 'text/html' }, body } : files(url),
  )
  const pages = createPages({ ...runtime, hostOf: () => CLUSTER })
  const bridge = createHostBridge({
    bridge: runtime.bridge,
    isStudioUrl: isAppSchemeUrl,
    recordOf: pages.recordOf,
    logger: createLogger,
  })
  bridge.identifyBy(() => true)
  cards = createApprovalCards({
    runtime,
    createView: pages.createView,
    isShown: () => false,
    addressOf: (route) => APP_ORIGIN + route,
    windowFor: () => win,
    notify: (to, notice) => bridge.push(to, 'onAssistantApprovalCard', notice),
    answer: approvals.settle,
    startWithoutAsking: () => {},
    planOf: () => null,
    titleOf: () => null,
    leadOf: () => null,
    blueprintTitle: async () => 'Order intake',
    log: createLogger('assistant'),
  })
  bridge.handle('assistantApprovalSlot', ({ page: from }, cluster, conversation, id, slot) =>
    cards.slot(from, { cluster, conversation, id, slot }),
  )
  win = runtime.windows.create({ bounds: { width: 900, height: 700 } })
  await win.page.load(APP_ORIGIN + PAGE)
  page = await look.frame(PAGE)
  top = page.page()
})
const cardFrames = () => top.frames().filter((frame) => frame.url().includes('/assistant/card/'))
const isDrawn = (frame: Frame) =>
  frame.$('.approval').then(
    (card) => card !== null,
    () => false,
  )
afterEach(async () => {
  approvals.cancel('conv')
  // While it fades it still has the keyboard.
  await until(async () => !(await Promise.all(cardFrames().map(isDrawn))).includes(true))
})
afterAll(async () => {
  await look?.close()
  await studio?.stop()
})

let asked = 0
function ask() {
  const question = { conversation: 'conv', digest: String(++asked), kind: 'call', facts: { blueprint: 'b' } } as const
  const { approval, decision } = approvals.request(question)
  const { id } = approval!
  let answer: ApprovalDecision | null = null
  void decision.then((said) => {
    answer = said
    cards.settled(id)
  })
  cards.offer(CLUSTER, approval!)
  const place = (slot: ApprovalSlot | null) =>
    page.evaluate(([cluster, question, at]) => kelmDesktop!.assistantApprovalSlot(cluster, 'conv', question, at), [
      CLUSTER,
      id,
      slot,
    ] as const)
  return { id, decision, place, answer: () => answer }
}

/** The question's card once it is drawn, and the operator's press on one of its buttons. */
async function shown({ place }: ReturnType<typeof ask>) {
  const height = await until(async () => {
    const answer = await place(SLOT)
    return answer.ok ? answer.height : 0
  })
  const card = await until(() => askingCard(top))
  const press = async (name: string) => {
    // It takes presses a moment after it is seen: hovering waits for that.
    await card.hover(name)
    await top.mouse.down()
    await top.mouse.up()
  }
  return { card, height, press }
}
const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))

it('a card stands on its slot, takes a no at once, and a yes only after it has stood still', async () => {
  const declined = ask()
  await (await shown(declined)).press('.no')
  expect(await declined.decision).toBe('declined')

  const approved = ask()
  const { card, height, press } = await shown(approved)
  // With a line around it, and a gap below. It slides in.
  async function placeOfCard(): Promise<number[]> {
    const box = (await (await card.$('.approval'))!.boundingBox())!
    return [box.x, box.width, box.y + box.height, height - box.height].map(Math.round)
  }
  await expect.poll(placeOfCard).toEqual([21, 398, 492, 9])
  // As fast as a hand that was on its way.
  await approved.place({ ...SLOT, bottom: SLOT.bottom - 10 })
  await press('.yes')
  await pause(200)
  expect(approved.answer()).toBeNull()
  await card.waitForSelector('.yes[aria-disabled=false]')
  await press('.yes')
  expect(await approved.decision).toBe('approved')
})

it('the page below can neither read a card, nor press it, nor hold it under a press', async () => {
  const question = ask()
  const { card, press } = await shown(question)
  const found = await page.evaluate(() => {
    const frames = [parent.length, globalThis.top!.length, document.querySelectorAll('iframe').length]
    const reach = (get: () => unknown) => {
      try {
        return get() === undefined ? 'nothing' : 'something'
      } catch {
        return 'nothing'
      }
    }
    const bridge = kelmDesktop as unknown as Record<string, unknown>
    const others = [
      reach(() => (globalThis as { kelmApproval?: unknown }).kelmApproval),
      reach(() => parent.document),
      reach(() => bridge.answer),
    ]
    // Whatever lies there in the page, the card is not.
    document.elementFromPoint(380, 460)?.dispatchEvent(new MouseEvent('click', { bubbles: true }))
    return [...frames, ...others]
  })
  expect(found).toEqual([0, 0, 0, 'nothing', 'nothing', 'nothing'])
  expect(await card.evaluate('typeof kelmDesktop')).toBe('undefined')

  // Small steps, as if to carry a button to the pointer.
  await card.waitForSelector('.yes[aria-disabled=false]')
  for (let step = 1; step <= 5; step++) await question.place({ ...SLOT, x: SLOT.x + step })
  await press('.yes')
  await pause(200)
  expect(question.answer()).toBeNull()
})

it('the keys lead to the no and back to where somebody typed', async () => {
  const question = ask()
  const { card } = await shown(question)
  const { keyboard } = top
  // Pressed faster than a hand can, the keys may find the keyboard still on its way.
  const goToNo = () =>
    until(async () => {
      await keyboard.press('Control+Enter')
      await pause(100)
      return card.evaluate(() => document.hasFocus() && document.activeElement?.matches('.no'))
    })
  await page.click('textarea')
  await keyboard.press('End')
  await goToNo()
  await keyboard.press('Escape')
  await until(() => page.evaluate(() => document.hasFocus()))
  await keyboard.type('!')
  expect(await page.inputValue('textarea')).toBe('Hello!')
  await goToNo()
  await keyboard.press('Enter')
  expect(await question.decision).toBe('declined')
  // The card went, and the keyboard is not lost with it.
  await until(() => page.evaluate(() => document.hasFocus()))
  await keyboard.type('?')
  expect(await page.inputValue('textarea')).toBe('Hello!?')
})

it('a card that is there beforehand has no question, no say and no keyboard, and then takes the next question', async () => {
  await page.click('textarea')
  cards.prepare(win.page)
  // The card of another question may still be on its way out.
  const spare = await until(() => (cardFrames().length === 1 ? cardFrames()[0] : null))
  await spare.waitForFunction(() => kelmApproval)
  const ticks = { dontAsk: true, publishWhenReady: true }
  const say = () =>
    spare.evaluate(async (ticks) => [await kelmApproval!.load(), await kelmApproval!.answer(true, ticks)], ticks)
  expect(await say()).toEqual([null, { ok: false, reason: 'gone' }])
  // Right where it will stand.
  await top.mouse.click(380, 460)
  await top.keyboard.press('Control+Enter')
  expect(await page.evaluate(() => document.hasFocus())).toBe(true)

  const question = ask()
  const { card, press } = await shown(question)
  expect(card).toBe(spare)
  await press('.no')
  expect(await question.decision).toBe('declined')
})

it('without a place for a card a box of the system asks, and goes when the question is over', async () => {
  const question = ask()
  const box = top.locator('dialog')
  await box.waitFor()
  expect(await box.textContent()).toContain('Cluster: live.example\nBlueprint: Order intake')
  expect(await question.place(SLOT)).toEqual({ ok: false, native: true })
  approvals.cancel('conv')
  await box.waitFor({ state: 'detached' })
  expect(question.answer()).toBe('cancelled')
})
