/*
 * Lets three people work at random in real browser windows on one blueprint, then compares what
 * each window shows with what the cluster has stored. A session first shares out the blocks, then
 * runs the three side by side under trouble, and gathers a log of deeds and the news that pages
 * report through `hear`. Once things are calm, `faults` judges windows, stored blocks and log
 * together. The test repeats this with the next seed until its time is up.
 */
import { expect, it } from 'vitest'
import { createRandom } from '../../packages/dev-cluster/store/random'
import { useEditors } from '../support/editors'
import { partFrom } from '../support/operator'
import { brokenWires } from '../support/pictures'
import { act, fieldsOf, listen, type Done, type News } from './deeds'
import { differing, findingsOf, judge, noteNews, type Entry, type Fault, type Heard } from './judge'
import { times } from './kinds'

const editors = useEditors()

const DEEDS = 40
const KINDS = [
  ...times(30, 'title type move wire undo'),
  ...times(12, 'unwire remove add paste redo save'),
  ...times(3, 'reset timeline reload crash'),
  'restore',
]

async function session(seed: number, kinds: readonly string[]): Promise<string[]> {
  const log: Entry[] = []
  const heard: Heard[] = []
  const blueprint = await editors.newBlueprint(24)
  const people = await Promise.all(
    ['demo', 'tomas', 'ines'].map(async (who) => {
      const page = await editors.openWindow(who, blueprint.guid)
      // Exposed on the context and not on the page, so `hear` is still there after a reload and in
      // the new page that follows a crash.
      await page.context().exposeFunction('hear', (news: News | string) => noteNews(heard, who, news))
      return { who, page, own: [] as string[] }
    }),
  )
  // Asks each time, because a reload or crash may put another page in a person's place.
  const pages = () => people.map(({ page }) => page)
  async function follow({ page }: (typeof people)[number]): Promise<void> {
    // The function travels as source text, so it can't use anything from its module. A fresh page
    // has lost it, which is why `follow` runs again after each reload or crash.
    await page.evaluate(`window.fieldsOf = ${fieldsOf}`)
    await page.evaluate(listen)
  }

  /** Each has blocks of their own, and the last part is everybody's. Wires stay within a part. */
  async function shareOut(): Promise<string[]> {
    const { page } = people[0]!
    const shared: string[] = []
    const all = (await blueprint.stored()).map(({ _meta }) => _meta.guid)
    await page.evaluate(partFrom, all)
    // Parts 0 to 2 are the people's and part 3 is shared. Each gets two new texts first, then up
    // to four existing blocks: part 1 takes those at 1, 5, 9 and 13. `work` relies on the texts
    // being at the front.
    for (const [part, blocks] of [...people.map(({ own }) => own), shared].entries()) {
      for (const text of [`Text ${part} 0`, `Text ${part} 1`]) {
        const place = [52000, 50000 + 600 * part] as const
        const { made } = await page.evaluate(act, { kind: 'add', guid: '', other: '', text, place, pause: 0 })
        blocks.push(...made)
      }
      blocks.push(...all.filter((_, at) => at % 4 === part).slice(0, 4))
    }
    await page.evaluate(() => window.editor.history.save())
    await page.evaluate(() => window.editor.journal.clear())
    // The snapshot waits until all windows agree with the cluster, so it holds the blocks as
    // shared out.
    await blueprint.agreed(pages())
    await editors.asDemo(`blueprints/snapshots/${blueprint.guid}`, { label: 'At first' })
    return shared
  }

  async function work(person: (typeof people)[number], shared: readonly string[]): Promise<void> {
    const { who, own } = person
    // Everybody draws from a stream of their own, so one person's draws don't shift another's.
    const random = createRandom(`${seed} ${who}`)
    const coordinate = () => 50000 + 16 * random.int(0, 200)
    for (let turn = 0; turn < DEEDS; turn++) {
      const kind = random.pick(kinds)
      // Only a draw of 0 takes the shared blocks; any other takes the person's own.
      const blocks = random.int(0, 2) ? own : shared
      // The first two have a text.
      const [guid, other] = [random.pick(kind === 'type' ? blocks.slice(0, 2) : blocks), random.pick(blocks)]
      const place = [coordinate(), coordinate()] as const
      const deed = { kind, guid, other, text: `${who} ${turn}`, place, pause: random.int(0, 300) }
      // A reload or crash is logged with this empty result, since no deed runs in the page to
      // answer one.
      let done: Done = { time: Date.now(), changes: [], drafts: [], made: [] }
      if (kind === 'reload' || kind === 'crash') {
        person.page = await editors[kind](person.page)
        await follow(person)
      } else done = await person.page.evaluate(act, deed)
      own.push(...done.made)
      log.push({ who, kind, ...done })
      await new Promise((resolve) => setTimeout(resolve, random.int(0, 400)))
    }
  }

  // Reads everything afresh, so it can be asked repeatedly while late repairs still come in.
  async function faults(): Promise<Fault[]> {
    const stored = await blueprint.stored()
    const last = fieldsOf(stored)
    const look = () => window.fieldsOf(window.editor.blocks.records.values())
    const seen = people.map(async ({ who, page }) => differing(who, await page.evaluate(look), last))
    const halves = brokenWires(stored).map((wire): Fault => [wire.split(' ')[0]!, `Half a wire: ${wire}`])
    return [...(await Promise.all(seen)).flat(), ...halves, ...judge(log, heard, last)]
  }

  try {
    await Promise.all(people.map(follow))
    const shared = await shareOut()
    const calm = editors.makeTrouble()
    await Promise.all(people.map((person) => work(person, shared))).finally(calm)
    log.sort((one, other) => one.time - other.time)
    // Windows that never agree don't end the session here; their differences come out as faults
    // below.
    await blueprint.agreed(pages()).catch(() => {})
    // Some is mended, and told, only once it is certain that nobody else does it.
    const settled = expect.poll(async () => (await faults()).length, { timeout: 15_000, interval: 1000 })
    // Running out of time isn't an error either: the faults are gathered once more and become the
    // findings.
    await settled.toBe(0).catch(() => {})
    return findingsOf(seed, await faults(), log, heard)
  } finally {
    await Promise.all(pages().map((page) => page.context().close()))
  }
}

it('three people at random work lose nothing without a word', async () => {
  const { SOAK_LENGTH, SOAK_SEED, SOAK_PAGES } = process.env
  // The length is in minutes. It is looked at only between sessions, so at least one runs, and the
  // last may go on past the end.
  const end = Date.now() + 60_000 * Number(SOAK_LENGTH)
  const findings: string[] = []
  let seed = Number(SOAK_SEED)
  const kinds = SOAK_PAGES === 'stay' ? KINDS.filter((kind) => !/reload|crash/.test(kind)) : KINDS
  do {
    const found = await session(seed, kinds).catch((error: unknown) => [`Seed ${seed} ended early: ${error}`])
    console.log(found.join('\n\n') || `Seed ${seed}: nothing found`)
    findings.push(...found)
    seed++
  } while (Date.now() < end)
  expect(findings.length).toBe(0)
})
