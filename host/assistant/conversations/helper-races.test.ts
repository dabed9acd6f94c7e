/*
 * Runs the studio in a simulated world whose waits are released in an order that fast-check picks,
 * while up to four disturbances, a breaking engine and a message that is not taken may come in
 * between. The events build a second account of who holds which blueprint and which conversations
 * were stopped, and whatever contradicts it goes into `faults`. Once the scheduler is idle, that
 * list must be empty, the ends of batches and helpers are counted, and a last call shows that the
 * four blueprints can be had again.
 */
import * as fc from 'fast-check'
import { expect, test, vi } from 'vitest'
import { CLUSTER, createWorld, guid, heard } from './test-assistant'

vi.mock('./route', () => import('./test-route'))

const [A, B, C, D] = 'abcd'.split('').map(guid) as [string, string, string, string]
/** Jobs to change one blueprint each. */
const jobsOn = (blueprints: string[], does = 'stage') =>
  JSON.stringify({
    jobs: blueprints.map((guid) => ({ title: 'Fix', brief: `${does} ${guid}`, blueprints: [guid] })),
  })

// Two conversations hand out jobs at once and want one blueprint both, which a third one's helper had before. Everything
// takes as long as it likes, and whatever can come between does.
test('whatever ends first: no blueprint is in two hands, each helper ends once, and nothing stays held', async () => {
  const race = fc.asyncProperty(
    fc.scheduler(),
    fc.array(fc.constantFrom('stop', 'stop helper', 'answer old helper', 'crash', 'new session', 'delete', 'quit'), {
      maxLength: 4,
    }),
    fc.nat(9),
    fc.nat(9),
    async (scheduler, others, broken, deaf) => {
      // An idle scheduler is not yet the end: a callback of the event loop may schedule more, so
      // one round of that is let through before the count is looked at again.
      const settle = async () => {
        do {
          await scheduler.waitIdle()
          await new Promise(setImmediate)
        } while (scheduler.count())
      }
      const soon = <T>(value: T): Promise<T> => scheduler.schedule(Promise.resolve(value))
      const world = createWorld(soon)
      const faults: string[] = []
      // “look at” matches neither branch, so the first helper below ends without a draft.
      world.play = async ({ text, call }) => {
        const [does, blueprintGuid] = text.split(' ')
        if (text.startsWith('{')) await call('helpers_start', JSON.parse(text))
        else if (does === 'stage') await call('stage_flow', { blueprintGuid })
      }

      const started = () => heard(world, 'helpers-started')
      const lanes = () => started().flatMap((event) => event.lanes)
      /** Who may change each blueprint, from a helper's start, or an answer to it, to its end. It is the first one's. */
      const hands = new Map([A, B, C, D].map((blueprint) => [blueprint, new Set<string>()]))
      const free = (helper: string) => hands.forEach((helpers) => helpers.delete(helper))
      /** Nothing begins any more for these conversations. */
      const stopped = new Set<string>()
      world.hear = (event) => {
        if (event.type === 'lane-ended') free(event.helper)
        if (event.type === 'conversation-removed')
          for (const { conversation, lanes } of started())
            if (conversation === event.conversation) lanes.forEach(({ id }) => free(id))
        // Only a message with `by`, as the brief of a started helper has, is a start that a stop
        // should have prevented.
        if (event.type === 'user-message') {
          if (event.by && stopped.has(event.conversation)) faults.push('started after a stop')
          for (const blueprint of lanes().find(({ id }) => id === event.conversation)?.blueprints ?? [])
            hands.get(blueprint)!.add(event.conversation)
        }
        if (event.type !== 'helpers-started') return
        if (stopped.has(event.conversation)) faults.push('handed out after a stop')
        for (const { id, blueprints } of event.lanes)
          for (const blueprint of blueprints) {
            if (hands.get(blueprint)!.size) faults.push('handed out twice')
            hands.get(blueprint)!.add(id)
          }
      }
      world.reach = (tool, { conversation, blueprint }) => {
        // A Set keeps the order of insertion, so its first entry is the helper that had the
        // blueprint first.
        const [owner] = hands.get(blueprint)!
        if (tool === 'stage_flow' && owner && owner !== conversation) faults.push('changed by another')
      }

      let studio = world.openStudio()
      let hasQuit = false
      const leads: string[] = []
      const say = async (text: string) => {
        const sent = await studio.send(CLUSTER, null, { text })
        if ('conversation' in sent && sent.conversation) leads.push(sent.conversation)
      }
      void say(jobsOn([C], 'look at'))
      // `say` is not awaited above, since what it waits for moves on only as the scheduler is run
      // here.
      await settle()
      const old = lanes()[0]!.id

      let [spawned, told] = [0, 0]
      // Counting begins after the old helper's first start: with `broken` at 2, the third engine
      // started from here on fails.
      world.spawn = () => {
        if (spawned++ === broken) throw new Error('broken')
      }
      world.takes = () => told++ !== deaf
      const stop = (conversation: string | undefined) => {
        const own = started().find((event) => event.conversation === conversation)?.lanes ?? []
        // Only a stop that the studio accepted counts, and stopping a lead covers its helpers too.
        if (conversation && studio.stopTurn(CLUSTER, conversation))
          for (const id of [conversation, ...own.map((lane) => lane.id)]) stopped.add(id)
      }
      const does: Record<string, () => unknown> = {
        stop: () => stop(leads[1]),
        'stop helper': () => stop(lanes()[2]?.id),
        'answer old helper': () => studio.send(CLUSTER, old, { text: `stage ${C}` }),
        crash: () => [...world.engines.values()].at(-1)?.(),
        'new session': () => studio.teardown(CLUSTER),
        delete: () => leads[1] && studio.remove(CLUSTER, leads[1]),
        quit: () => ((hasQuit = true), studio.stopAll()),
      }
      void say(jobsOn([A, B, C]))
      void say(jobsOn([C, D]))
      for (const [at, other] of others.entries())
        void (async () => {
          // Later disturbances wait longer: four of them let 6, 10, 14 and 18 steps of the
          // scheduler pass.
          for (let wait = 0; wait < 6 + 4 * at; wait++) await soon(null)
          await does[other]!()
        })()
      await settle()

      expect([...world.engines.keys()].filter((id) => hasQuit || !leads.includes(id))).toEqual([])
      if (hasQuit) {
        // A quit may leave ends untold, so a new studio on the same world gets its turn before
        // they are counted.
        studio = world.openStudio()
        void studio.status(CLUSTER)
        await settle()
      }
      expect(faults).toEqual([])
      for (const { conversation, batch, lanes } of started()) {
        if (!studio.history(CLUSTER, conversation).length) continue
        expect(heard(world, 'helpers-done').filter((event) => event.batch === batch)).toHaveLength(1)
        for (const { id } of lanes) {
          const ends = heard(world, 'lane-ended').filter(({ helper }) => helper === id)
          // The old helper ended before the race and may end again once it is answered.
          if (id === old) expect(ends.length).toBeGreaterThan(0)
          else expect(ends).toHaveLength(1)
        }
      }

      // Unpublished drafts hold their blueprints, so they go first. A blueprint that is held for
      // any other reason would keep the whole call from starting a helper.
      world.staged.clear()
      world.spawn = () => {}
      world.takes = () => true
      void say(jobsOn([A, B, C, D]))
      await settle()
      expect(started().at(-1)!.lanes).toHaveLength(4)
    },
  )
  await fc.assert(race, { numRuns: 500 })
}, 60_000)
