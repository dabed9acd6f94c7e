import * as fc from 'fast-check'
import { expect, test } from 'vitest'
import { digestOf } from '../approvals/ledger'
import { textResult } from './runs'
import { guid, startGate } from './test-gate'

const A = guid('a')
const PUBLISH = { name: 'publish_staged', args: { blueprintGuid: A, expect_cluster: 'env:a.example' } }
const CALLS = [
  ['publish_staged', { blueprintGuid: A }],
  ['stage_flow', { blueprintGuid: A }],
  ['simulate_flow', { blueprintGuid: A }],
  ['delete_actions', { blueprintGuid: A, confirm: true }],
] as const

// Every wait ends in any order, while the operator answers or stops the turn and a colleague edits the draft.
test('whatever ends first: nothing is sent after a stop, and a yes publishes once, and only the draft that was shown', async () => {
  const race = fc.asyncProperty(
    fc.scheduler(),
    fc.array(fc.constantFrom(...CALLS), { minLength: 1, maxLength: 5 }),
    fc.array(fc.constantFrom('edit', 'stop'), { maxLength: 3 }),
    async (scheduler, calls, others) => {
      const soon = <T>(value: T): Promise<T> => scheduler.schedule(Promise.resolve(value))
      let version = 1
      const draft = () => ({ prints: [`a:${version}`], revisions: { a: `r${version}` } })
      const { gate, call, plan, sent, asked, cluster, decideBy } = startGate({
        draftOf: () => soon(null).then(() => soon(draft())),
        graphOf: () => soon(null).then(() => ({ types: ['math_add'], revisions: draft().revisions })),
        publishFacts: () => soon({}),
        adoptable: () => soon(null),
        beforeWrite: () => soon(undefined),
        blueprintTitle: () => soon('Orders'),
      })
      const answered: string[] = []
      const published: string[] = []
      cluster.answer = async ({ name, args }) => {
        await soon(null)
        // As the cluster does it: only what is still as it was read is published.
        const isCurrent = JSON.stringify(args.expected_update_hashes) === JSON.stringify(draft().revisions)
        if (name === 'publish_staged' && isCurrent) published.push(digestOf({ ...PUBLISH, staged: draft().prints }))
        if (name !== 'simulate_flow') version++
        return textResult('{"ok":true}')
      }
      const planned = plan()
      await scheduler.waitFor(planned)
      decideBy(({ id, digest }) => {
        void soon(null).then(() => gate.answer(id, digest, true).ok && answered.push(digest))
        return null
      })

      /** The changes that were sent, and the questions, when the turn was stopped. */
      let stopped: number[] | null = null
      const soFar = () => [sent.length, asked.length]
      for (const does of others)
        void soon(null).then(() => {
          if (does === 'edit') return version++
          gate.stopTurn('conv-1')
          return (stopped ??= soFar())
        })
      await scheduler.waitFor(Promise.allSettled(calls.map(([name, args]) => call(name, args))))
      await scheduler.waitIdle()

      if (stopped) expect(soFar()).toEqual(stopped)
      for (const one of published) expect(answered).toContain(one)
      expect(new Set(published).size).toBe(published.length)
      const deletions = sent.filter(({ name }) => name === 'delete_actions').length
      expect(deletions).toBeLessThanOrEqual(answered.length)
    },
  )
  await fc.assert(race, { numRuns: 500 })
})
