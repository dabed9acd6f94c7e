import { afterAll, it } from 'vitest'
import type { StoredEvent } from '#libs/assistant/events'
import { load, longestTasks, median } from '../support/figures'
import { createHand, noteFrames, type Place, type Smoothness } from '../support/gestures'
import { scriptBridge } from '../support/scripted-bridge'
import { cleanUp, ownAddress, startCluster } from '../support/studio'
import { startWindows } from '../support/windows'

const WINDOW = { width: 1600, height: 1000 }
const MESSAGES = 10_000
const STORED_EVENTS = 1500
const ANSWER_CHARS = 100_000
const PIECES_PER_SECOND = 200
const RUNS = 3
const GESTURE_MS = 3000

const CODE = '```\nif (order.total > 1000) {\n  hold(order)\n}\n```\n'
/** What an assistant writes: paragraphs, lists and code. */
const paragraph = (at: number) =>
  `Order **${at}** waits in \`large_orders\` until somebody has released it, and its stock stays reserved.\n\n` +
  `- Its customer gets a mail.\n- Ines sees it on her page.\n\n${at % 5 ? '' : CODE}`
const answerOf = (chars: number) =>
  Array.from({ length: chars / 150 }, (_, at) => paragraph(at))
    .join('')
    .slice(0, chars)

const message = (at: number): StoredEvent =>
  at % 2
    ? { type: 'text', text: paragraph(at) }
    : { type: 'user-message', id: `message-${at}`, text: `What about order ${at}?`, queued: false }
/** A question, some steps and an answer, again and again. */
const work = (at: number): StoredEvent => {
  const step = { id: `step-${at - (at % 2)}`, tool: 'get_flow' }
  if (at % 10 < 2) return message(at)
  return at % 2 ? { type: 'tool-finished', ...step, ok: true, ms: 9 } : { type: 'tool-started', ...step }
}
const numbered = (count: number, make: (at: number) => StoredEvent): StoredEvent[] =>
  Array.from({ length: count }, (_, at) => ({ ...make(at), at: at * 1000, n: at + 1 }))

afterAll(cleanUp)

it('the panel in a long conversation, beside a canvas', async () => {
  const cluster = await startCluster(ownAddress())
  const { openWindow, signIn } = await startWindows(cluster)
  const page = await openWindow('demo', 'home')
  await page.setViewportSize(WINDOW)
  await page.addInitScript(noteFrames)
  await scriptBridge(page)
  const browser = page.context().browser()!
  const hand = createHand(page, await page.context().newCDPSession(page))

  /** Opens the panel on a conversation. Answers how long that took after its history had come. */
  async function openTalk(route: string, history: StoredEvent[]): Promise<number> {
    await signIn(page, 'demo', route)
    await page.locator('.bp-minimap canvas, #app h1').first().waitFor()
    const shown = page.evaluate(whenShown, history)
    await page.keyboard.press('Control+j')
    await page.getByRole('button', { name: 'Conversations' }).click()
    await page.getByRole('button', { name: /^Orders/ }).click()
    return shown
  }

  const opened: number[] = []
  for (let run = 0; run < RUNS; run++) opened.push(await openTalk('home', numbered(STORED_EVENTS, work)))
  console.log(`${STORED_EVENTS} stored events: readable after ${opened.map((ms) => ms.toFixed()).join(', ')} ms`)

  const blueprint = await cluster.guidOf('Load test 2000')
  const long = await openTalk(`blueprints/view/${blueprint}`, numbered(MESSAGES, message))
  console.log(`${MESSAGES} messages: readable after ${long.toFixed()} ms`)
  const pieces = answerOf(4 * ANSWER_CHARS).match(/[^]{1,4}/g)!
  await page.evaluate(write, { answer: answerOf(ANSWER_CHARS), pieces, pace: 1000 / PIECES_PER_SECOND })
  await hand.settle()

  const placeOf = async (selector: string): Promise<Place> => {
    const { x, y, width, height } = (await page.locator(selector).boundingBox())!
    return [x + width / 2, y + height / 2]
  }
  const gestures: Record<string, () => Promise<Smoothness>> = {
    async follow() {
      return hand.watch(GESTURE_MS, async () => {})
    },
    async type() {
      await page.getByRole('textbox', { name: 'Message the assistant' }).focus()
      return hand.watch(GESTURE_MS, () => page.keyboard.press('a'))
    },
    async 'drag the edge'() {
      return hand.swing(GESTURE_MS, await placeOf('.assistant .grip'), [90, 0])
    },
    async 'pan 2,000 blocks'() {
      return hand.swing(GESTURE_MS, [500, 500], [300, 200])
    },
    async read() {
      const place = await placeOf('.assistant .thread')
      return hand.watch(GESTURE_MS, (part) =>
        hand.mouse('mouseWheel', place, { deltaX: 0, deltaY: part < 0.6 ? -60 : 60 }),
      )
    },
  }
  for (const [name, gesture] of Object.entries(gestures)) {
    const runs: Smoothness[] = []
    for (let run = 0; run < RUNS; run++) runs.push(await gesture())
    const late = median(runs.map((one) => one.late)).toFixed(1)
    const worst = runs.map((one) => one.worst.toFixed()).join(', ')
    await browser.startTracing(page, { categories: ['disabled-by-default-devtools.timeline'] })
    await gesture()
    const [longest = 0] = longestTasks(await browser.stopTracing())
    console.log(`${name}: ${late} % of frames late, the longest ${worst} ms, load ${load()}`)
    console.log(`  the page works ${longest.toFixed()} ms at a stretch`)
  }
  const { letters, rate } = await page.evaluate(written)
  console.log(`the answer has ${letters} letters by now, and ${rate.toFixed()} pieces came a second`)
})

// These run in the page.

/** Answers how long after the answer with the history its last message was painted. */
async function whenShown(history: StoredEvent[]): Promise<number> {
  const summary = { id: 'long', title: 'Orders', createdAt: 0, updatedAt: 0, live: true, busy: false, waiting: false }
  scripted.script.conversations = [{ ...summary, history }]
  let came = 0
  scripted.script.answers.assistantHistory = () => {
    came = performance.now()
    return history
  }
  while (!document.querySelector('.thread .entry')) await new Promise(requestAnimationFrame)
  await new Promise((painted) => setTimeout(painted))
  return performance.now() - came
}

/** Begins an answer that goes on in pieces. */
function write({ answer, pieces, pace }: { answer: string; pieces: string[]; pace: number }): void {
  const question = { type: 'user-message', id: 'long', text: 'And all others?', queued: false } as const
  const texts = [answer, ...pieces].map((text) => ({ type: 'text', text }) as const)
  void scripted.play([question, ...texts], 'long', pace)
}

function written(): { letters: number; rate: number } {
  const { history } = scripted.script.conversations[0]!
  const answer = history.slice(history.findLastIndex(({ type }) => type === 'user-message') + 1)
  const letters = answer.reduce((sum, event) => sum + ('text' in event ? event.text.length : 0), 0)
  return { letters, rate: (1000 * answer.length) / (Date.now() - answer[0]!.at!) }
}
