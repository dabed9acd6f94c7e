import { vi } from 'vitest'
import type { Block, Blueprint } from '../../packages/dev-cluster/blueprints/records'
import { CONTROLS, VIEWS } from '../../packages/dev-cluster/controls'
import { PROFILES } from '../../packages/dev-cluster/seed/profiles'
import { createSite } from '../../packages/dev-cluster/site'
import { createRandom } from '../../packages/dev-cluster/store/random'
import { readBlock } from '../../studio/editor/model/read-block'
import { brokenWires } from '../support/pictures'
import { createTrouble } from '../support/trouble'
import { fieldsOf } from './deeds'
import { differing, findingsOf, judge, noteNews, type Entry, type Fault, type Heard } from './judge'
import { times } from './kinds'
import { simulatedSocket } from './simulated-socket'
import type { openWindow } from './simulated-window'

const DEEDS = 25
const KINDS = [
  ...times(15, 'title text undo'),
  ...times(5, 'move wire redo'),
  ...times(3, 'save unwire remove add'),
  ...times(2, 'timeline'),
  'reset',
  'restore',
]

const rest = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))

/**
 * Three people edit the same few blocks at random, without a browser and in a time of their own, which passes as quickly
 * as the computer can. The same seed is the same session. What is drawn, typed in fields or loaded again can't be seen
 * here: `three-windows.ts` has that.
 */
export async function createSimulation() {
  const openings: [who: string, open: typeof openWindow][] = []
  for (const who of ['demo', 'tomas', 'ines']) {
    vi.resetModules()
    openings.push([who, (await import('./simulated-window')).openWindow])
  }
  vi.useFakeTimers({ now: Date.UTC(2030, 0) }).setTimerTickMode('nextTimerAsync')
  const site = createSite({ profile: PROFILES[0], seed: 'simulation', now: Date.now, quiet: true })
  const control = (name: string, body: object = {}) => CONTROLS[name]!(site, { ...body })
  const blueprints = site.cluster.store.collection<Blueprint>('blueprints')
  const blocks = site.cluster.store.collection<Block>('blueprintactions')

  /** Answers what was lost without a word. With trouble the cluster also refuses, delays and drops. */
  return async function session(seed: number, hasTrouble: boolean): Promise<string[]> {
    localStorage.clear()
    // The cluster keeps times in seconds, so each session begins with a full one.
    vi.setSystemTime(Math.ceil(Date.now() / 1000) * 1000)
    const random = createRandom(`${seed}`)
    vi.stubGlobal('WebSocket', simulatedSocket(site, seed))
    const log: Entry[] = []
    const heard: Heard[] = []
    const guid = random.guid()
    blueprints.seed({ title: 'Simulated', short_id: '', active: true, tags: [] }, { guid })
    const guids = Array.from({ length: 9 }, (_, at) => {
      const own = { label: `Text ${at}`, position: [50000 + 200 * at, 50000] as [number, number] }
      const block = {
        type: at % 2 ? 'value_join' : 'value_default',
        in_pins: [],
        out_pins: [],
        blueprint_guid: guid,
        ...own,
      }
      return blocks.seed(block, { guid: random.guid() })._meta.guid
    })
    const snapshot = { method: 'POST', path: `blueprints/snapshots/${guid}`, body: { label: 'At first' } }
    await control('as', { user: 'demo', ...snapshot })
    const people = await Promise.all(
      openings.map(async ([who, open]) => {
        const { token } = VIEWS.token!(site, { user: who }) as { token: string }
        return { who, ...(await open(who, token, guid, (news) => noteNews(heard, who, news))) }
      }),
    )

    async function work({ who, act }: (typeof people)[number]): Promise<void> {
      const random = createRandom(`${seed} ${who}`)
      const coordinate = () => 50000 + 16 * random.int(0, 200)
      const begun: Promise<unknown>[] = []
      const first = 3 + 2 * people.findIndex((one) => one.who === who)
      const own = guids.slice(first, first + 2)
      for (let turn = 0; turn < DEEDS; turn++) {
        const kind = random.pick(KINDS)
        const place = [coordinate(), coordinate()] as const
        // Three blocks are everybody's, and each has two of their own. Wires stay within these.
        const near = random.int(0, 1) ? own : guids.slice(0, 3)
        const deed = {
          kind,
          guid: random.pick(near),
          other: random.pick(near),
          text: `${who} ${turn}`,
          place,
          pause: random.int(0, 300),
        }
        const ended = act(deed).then((done) => {
          own.push(...done.made)
          log.push({ who, kind, ...done })
        })
        begun.push(ended)
        // Nobody waits until a save is over. What is done again during a reset may go with it.
        if (/reset|timeline|restore|add/.test(kind)) await ended
        await rest(random.int(0, random.pick([400, 1500])))
      }
      await Promise.all(begun)
    }

    const calm = hasTrouble ? createTrouble(control, seed)() : undefined
    await Promise.all(people.map(work)).finally(calm)
    log.sort((one, other) => one.time - other.time)
    // What was refused is tried again. Some is mended, and told, only once it is certain that nobody else does it.
    for (let tries = 0; tries < 6; tries++) {
      await rest(4000)
      for (const { drafts } of people) void drafts.retryHeldWrites()
    }
    await rest(12_000)
    const search = { method: 'POST', path: 'blueprintactions/search', body: { term: { blueprint_guid: guid } } }
    const rows = (await control('as', { user: 'demo', ...search })) as unknown[]
    const stored = rows.flatMap((row) => readBlock(row) ?? [])
    const last = fieldsOf(stored)
    const halves = brokenWires(stored).map((wire): Fault => [wire.split(' ')[0]!, `Half a wire: ${wire}`])
    const faults = people.flatMap(({ who, shown }) => differing(who, shown(), last))
    const found = findingsOf(seed, [...faults, ...halves, ...judge(log, heard, last)], log, heard)
    for (const { close } of people) close()
    await rest(3000)
    return found
  }
}
