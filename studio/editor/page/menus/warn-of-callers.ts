import { counted } from '#components/format/texts'
import { findBlocks, having } from '../../pickers/callers/find-blocks'
import type { Foundation } from '../../ground/foundation'
import type { Lifetime } from '#core/events/lifetime'
import type { ActionRecord } from '../../model/records'

export type WarnOfCallersOptions = Pick<Foundation, 'blocks' | 'cluster' | 'hub' | 'notify' | 'state'> & {
  lifetime: Pick<Lifetime, 'own'>
}

const ID = 'removed-function'

/** Warns when other blueprints call a removed function: their blocks fail after the next save, unseen from here. */
export function createWarnOfCallers({ blocks, cluster, hub, lifetime, notify, state }: WarnOfCallersOptions) {
  /** Guids of the functions in the notice. */
  let told: readonly string[] = []
  function isGone(guid: string): boolean {
    const block = blocks.records.get(guid)
    return !block || block.is_removed === true
  }
  lifetime.own(
    blocks.onChange(() => {
      if (!told.length || told.some(isGone)) return
      told = []
      hub.emit('notifications:close', { id: ID })
    }),
  )

  return async (removed: readonly ActionRecord[]): Promise<void> => {
    const functions = removed.filter(({ is_public }) => is_public)
    const guids = functions.map(({ _meta }) => _meta.guid)
    if (!guids.length || !state.blueprint) return
    const callers = await findBlocks(cluster, {
      minimum_should_match: 1,
      should: ['function', 'selected_functions'].map((slot) => having(`${slot}._meta.guid`, guids)),
      must_not: [{ term: { 'blueprint_guid.keyword': { value: state.blueprint._meta.guid } } }],
    }).catch(() => [])
    // The operator may have undone the removal meanwhile.
    if (!callers.length || !guids.some(isGone)) return
    const elsewhere = new Set(callers.map(({ blueprint_guid }) => blueprint_guid)).size
    const where = `${counted(callers.length, 'block')} in ${counted(elsewhere, 'other blueprint')}`
    const [name, ...others] = functions.map(({ event }) => `“${event || 'Unnamed'}”`)
    const title = others.length ? 'Some of the removed functions are in use' : `The removed function ${name} is in use`
    const text = `by ${where}. Undo brings ${others.length ? 'them' : 'it'} back.`
    told = guids
    notify({ id: ID, title, text, tone: 'yellow' })
  }
}
