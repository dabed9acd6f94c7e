/*
 * Tells the operator after a removal that blocks of other blueprints still call the removed public
 * functions, with counts from a search of the cluster.
 */
import { counted } from '#components/format/texts'
import { findBlocks, having } from '../callers/find-blocks'
import type { Foundation } from '../foundation'
import type { ActionRecord } from '../model/records'

export type WarnOfCallersOptions = Pick<Foundation, 'cluster' | 'notify' | 'state'>

/** Blocks of other blueprints that call a removed function fail from the next save on, and nothing here shows them. */
export const createWarnOfCallers =
  ({ cluster, notify, state }: WarnOfCallersOptions) =>
  async (removed: readonly ActionRecord[]): Promise<void> => {
    const guids = removed.flatMap((block) => (block.is_public ? block._meta.guid : []))
    // Without a public function among the removed blocks the cluster isn't asked at all.
    if (!guids.length || !state.blueprint) return
    // A match in either slot is enough, and the open blueprint is left out. A search that fails
    // counts as no callers, so it brings neither message nor error.
    const callers = await findBlocks(cluster, {
      minimum_should_match: 1,
      should: ['function', 'selected_functions'].map((slot) => having(`${slot}._meta.guid`, guids)),
      must_not: [{ term: { 'blueprint_guid.keyword': { value: state.blueprint._meta.guid } } }],
    }).catch(() => [])
    if (!callers.length) return
    // Callers in blueprints one, one and two make 3 blocks in 2 blueprints.
    const elsewhere = new Set(callers.map(({ blueprint_guid }) => blueprint_guid)).size
    const where = `${counted(callers.length, 'block')} in ${counted(elsewhere, 'other blueprint')}`
    notify({ title: 'The removed function is in use', text: `by ${where}. Undo brings it back.`, tone: 'yellow' })
  }
