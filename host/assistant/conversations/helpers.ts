import type { NewEvent } from '#libs/assistant/events'
import type { Gate } from '../gate/gate'
import type { Plans } from '../gate/plans'
import type { PublishAnswer } from '../gate/publish-drafts'
import type { BlueprintTitles } from './blueprint-titles'
import { helperPreamble, planForJob } from './helper-jobs'
import { writableIn } from './lane'
import type { Lanes } from './lanes'
import type { Records } from './records'
import type { Runner } from './runner'

/** What the operator does with helpers once they are there, and what these are told whenever their engine starts. */
export function createHelpers({
  records,
  lanes,
  runner,
  plans,
  gate,
  titles,
  emit,
}: {
  records: Pick<Records, 'lane' | 'isHelper' | 'helpersOf'>
  lanes: Lanes
  runner: Pick<Runner, 'interrupt' | 'isLive' | 'whenEnded'>
  plans: Pick<Plans, 'propose' | 'approve' | 'current'>
  gate: Pick<Gate, 'stopTurn' | 'publishDrafts'>
  titles: BlueprintTitles
  emit(cluster: string, conversation: string, event: NewEvent): void
}) {
  function stopOne(helper: string): boolean {
    const isAtWork = lanes.isAtWork(helper)
    // One whose engine still starts has no turn to interrupt: it is dropped by its count of stops.
    return runner.interrupt(helper) || gate.stopTurn(helper) > 0 || isAtWork
  }

  return {
    /** A helper, or all of a lead. False: nothing was at work. */
    stop(cluster: string, conversation: string): boolean {
      const helpers = records.isHelper(cluster, conversation)
        ? [conversation]
        : records.helpersOf(cluster, conversation)
      return helpers.map(stopOne).includes(true)
    },

    /** Before its engine starts anew: it works as the operator has started it, but publishes nothing by itself. */
    async resume(cluster: string, helper: string): Promise<{ engine: string | null } | null> {
      const lane = records.lane(cluster, helper)
      if (!lane) return null
      await titles.learn(cluster, writableIn(lane))
      plans.propose(helper, planForJob(lane, writableIn(lane)))
      plans.approve(helper)
      return { engine: lane.engine }
    },

    /** What a helper is told of its job; nothing for any other conversation. */
    linesFor(cluster: string, conversation: string): string[] {
      const lane = records.lane(cluster, conversation)
      if (!lane) return []
      return helperPreamble({
        blueprints: writableIn(lane),
        titleOf: (guid) => titles.of(cluster, guid),
        publishes: plans.current(conversation)?.publishGranted === true,
        seen: lane.seen,
      })
    },

    /** Asks the operator in the lead's conversation, and publishes what these helpers have left. */
    async publish(
      cluster: string,
      lead: string,
      wanted: readonly string[],
    ): Promise<PublishAnswer | { ok: false; reason: 'working' }> {
      const own = wanted.filter((id) => records.lane(cluster, id)?.lead === lead)
      const idle = own.filter((id) => !lanes.isAtWork(id))
      // An engine on its way out would count as a stop of the publish.
      await Promise.all(idle.map((id) => !runner.isLive(id) && runner.whenEnded(id)))
      const look = () =>
        lanes.lookAgain(
          cluster,
          idle.flatMap((id) => records.lane(cluster, id)?.drafts ?? []),
        )
      await look()
      const drafts = idle.flatMap((conversation) => {
        const lane = records.lane(cluster, conversation)
        const grant = { conversation, cluster }
        return lane?.drafts.map((blueprint) => ({ grant, blueprint, title: lane.title })) ?? []
      })
      if (!drafts.length) return { ok: false, reason: idle.length < own.length ? 'working' : 'nothing' }

      const answer = await gate.publishDrafts({ conversation: lead, cluster }, drafts)
      if (!answer.ok) {
        // Somebody else has them by now. Their lanes say so before the page gets its answer.
        if (answer.reason === 'nothing') await look()
        return answer
      }
      const results = answer.results.map(({ conversation: helper, blueprint, ok }) => ({ helper, blueprint, ok }))
      for (const { helper, blueprint, ok } of results) if (ok) lanes.goLive(cluster, helper, blueprint)
      emit(cluster, lead, { type: 'lanes-published', results })
      // The steps of a publish stand in the helper's conversation, where no turn ends them.
      for (const helper of new Set(results.map((result) => result.helper)))
        emit(cluster, helper, { type: 'studio-run-done' })
      return answer
    },
  }
}

export type Helpers = ReturnType<typeof createHelpers>
