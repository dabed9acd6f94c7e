import { isNoAnswer } from '#core/cluster/cluster-rest'
import { isObject, messageOf } from '#libs/values'
import { shallowRef } from 'vue'
import type { Drafts } from '../drafts/drafts'
import type { Foundation } from '../../ground/foundation'
import type { ActionRecord } from '../../model/records'
import type { People } from '../../ground/people'
import type { ChangedActions } from './changed-actions'
import type { Journal } from '../journal/journal'

export type ResetOptions = Pick<Foundation, 'blocks' | 'cluster' | 'mayEdit' | 'notify' | 'state'> & {
  journal: Pick<Journal, 'savePoint' | 'clear'>
  drafts: Pick<
    Drafts,
    'hearCopy' | 'isPending' | 'resetBetweenWrites' | 'resetHeldBlocks' | 'updateBlueprint' | 'validation'
  >
  changes: ChangedActions
}

/** Resets the operator's drafts. */
export function createReset(options: ResetOptions) {
  const { blocks, cluster, mayEdit, notify, state, journal, drafts, changes } = options
  const resettingActions = shallowRef(false)

  async function reset(): Promise<void> {
    const hasWork = changes.selfChangedActions.size > 0 || drafts.validation.held.size > 0
    if (resettingActions.value || !state.blueprint || !hasWork || !mayEdit()) return
    resettingActions.value = true
    try {
      const path = `blueprintactions/unsaved/${encodeURIComponent(state.blueprint._meta.guid)}`
      await drafts.resetBetweenWrites(async () => {
        const own = [...changes.selfChangedActions].flatMap((guid) => blocks.records.get(guid) ?? [])
        const answer = await cluster.request('DELETE', path, { body: { user: 'me' } })
        if (isObject(answer) && answer.error) throw new Error(String(answer.error))
        putBack(own)
      })
      await drafts.resetHeldBlocks()
      journal.clear()
      void drafts.updateBlueprint()
    } catch (error) {
      const reason = isNoAnswer(error) ? 'Kelm did not answer.' : messageOf(error) || 'unknown error'
      notify({ title: 'Error', text: `Could not reset changes: ${reason}`, tone: 'red', seconds: 4 })
    } finally {
      resettingActions.value = false
    }
  }

  /** Shows the saved state at once where it is known here. The cluster's broadcast follows for all blocks. */
  function putBack(own: readonly ActionRecord[]): void {
    const untouched = own
      .filter(({ _meta }) => !drafts.isPending(_meta.guid))
      .filter((block) => blocks.records.get(block._meta.guid) === block)
    const saved = untouched.flatMap(({ _meta }) => journal.savePoint.savedCopy(_meta.guid) ?? [])
    const isKnown = new Set(saved.map(({ _meta }) => _meta.guid))
    // The broadcast is missed where the connection has only just come back. What was reset is no edit to put back.
    for (const block of saved) drafts.hearCopy(block, blocks.records.get(block._meta.guid), undefined)
    blocks.put(saved)
    const neverSaved = untouched.filter(({ _meta, is_created }) => is_created && !isKnown.has(_meta.guid))
    blocks.remove(neverSaved.map(({ _meta }) => _meta.guid))
  }

  return { reset, resettingActions }
}

/**
 * Names colleagues who worked on some of the blocks too: a draft is saved and reset whole. What became of their work
 * isn't said, since nobody knows.
 */
export function othersWork(
  guids: ReadonlySet<string>,
  { othersIn }: Pick<Drafts, 'othersIn'>,
  { nameOf }: Pick<People, 'nameOf'>,
): string {
  const what = (count: number) => (guids.size === 1 ? 'this block' : `${count} of these blocks`)
  const others = [...othersIn(guids)]
  const namesOf = (count: number) => others.filter((one) => one[1] === count).map(([user]) => nameOf(user))
  const listed = new Intl.ListFormat('en')
  return [...new Set(others.map(([, count]) => count))]
    .map((count) => `${listed.format(namesOf(count))} worked on ${what(count)} too.`)
    .join(' ')
}
