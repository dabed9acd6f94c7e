import { ClusterRest } from '#core/cluster/cluster-rest'
import type { BlockChange } from '../../ground/blocks'
import type { Drafts } from '../drafts/drafts'
import type { EditOptions } from '../drafts/edits'
import type { Foundation } from '../../ground/foundation'
import { createLifetime } from '#core/events/lifetime'
import { functionsAbove, isFunction, type Scenery } from '../../model/function-pins'
import type { ActionRecord } from '../../model/records'
import { createAccessNews } from './access'
import { createElsewhere } from './elsewhere'
import { followFunctions, mendFunctions, parametersOf } from './follow-functions'

export type FunctionsOptions<D> = Pick<Foundation, 'blocks' | 'canEdit' | 'cluster' | 'notify' | 'username'> & {
  types: Pick<Foundation['types'], 'types'>
  drafts: D
}

/** How long to wait after a colleague's change, which may come in several parts. */
const SETTLED_MS = 1000
/** Authors that are agents. They work block by block, so nothing is mended while they do. */
const AGENT = / - AI\b/

const TEXTS = {
  refused: 'The function on another blueprint could not be updated',
  gone: 'Could not remove pre_custom_out_pins from previous function because it doesnt exists (anymore)',
}

/** Drafts whose edits also update the pins of functions and their callers, on all blueprints. */
export function createFunctions<D extends Pick<Drafts, 'updateActions'>>(options: FunctionsOptions<D>) {
  const { blocks, canEdit, types, username, drafts } = options
  const lifetime = createLifetime()
  const home = ClusterRest.customHost
  const updateElsewhere = createElsewhere({ ...options, isAtHome: () => ClusterRest.customHost === home })
  const tellCallersElsewhere = createAccessNews({ ...options, updateElsewhere })
  const scenery = (): Scenery => ({ records: blocks.records, typeOf: (type) => types.types[type] })

  /** Functions with unsaved work of this window, and the parameters that they had before that. */
  const ours = new Map<string, readonly string[]>()
  /** Functions in `ours` that somebody else has just changed. */
  const shared = new Set<string>()
  let isOwn = false
  let timer: ReturnType<typeof setTimeout> | undefined

  function write(changed: readonly ActionRecord[], edit?: EditOptions): boolean {
    isOwn = true
    const isDone = drafts.updateActions(changed, edit)
    isOwn = false
    return isDone
  }

  const functionsOf = ({ _meta: { guid }, function: called }: ActionRecord): string[] =>
    [...functionsAbove(guid, blocks.records), called?._meta?.guid ?? ''].filter((name) => blocks.records.has(name))

  function updateActions(edited: readonly ActionRecord[], edit?: EditOptions): boolean {
    const before = new Map(edited.map(({ _meta }) => [_meta.guid, blocks.records.get(_meta.guid)]))
    const { blocks: changed, elsewhere } = followFunctions(edited, scenery(), username())
    if (!write(changed, edit)) return false

    for (const [guid, pre_custom_out_pins] of elsewhere)
      void updateElsewhere({ guid, change: (block) => ({ ...block, pre_custom_out_pins }), ...TEXTS })
    for (const block of edited.filter(isFunction))
      if (!before.get(block._meta.guid)?.is_public !== !block.is_public) void tellCallersElsewhere(block)
    // `followFunctions` answers the very same list if nothing in it is about functions.
    if (changed !== edited)
      for (const guid of new Set(changed.flatMap(functionsOf)))
        ours.set(guid, [...new Set([...(ours.get(guid) ?? []), ...parametersOf(before.get(guid))])])
    return true
  }

  /**
   * Joins the work of two people who changed a function in the same moment, each without what follows from the other's
   * edit. Everybody with work in the function does this, and all come to the same result.
   */
  function mend(): void {
    const triggers = new Map([...shared].map((guid) => [guid, ours.get(guid) ?? []]))
    const mended = canEdit() ? mendFunctions(triggers, scenery()) : []
    shared.clear()
    if (mended.length) write(mended, { skipUndo: true })
  }

  function noteOthers(changes: readonly BlockChange[]): void {
    if (isOwn || !ours.size) return
    for (const { before, after } of changes) {
      // The operator's work was saved or reset, so this window has no unsaved work in functions any more.
      if (before?.modified_user === username() && !after?.modified_user) return ours.clear()
      if (!after || AGENT.test(after.modified_user ?? '')) continue
      for (const guid of functionsOf(after)) if (ours.has(guid)) shared.add(guid)
    }
    clearTimeout(timer)
    if (shared.size) timer = setTimeout(mend, SETTLED_MS)
  }
  lifetime.own(blocks.onChange(noteOthers))
  lifetime.own(() => clearTimeout(timer))

  return {
    ...drafts,
    updateActions,
    updateActionWithData: (block: ActionRecord, edit?: EditOptions): boolean => updateActions([block], edit),
    updateElsewhere,
    dispose: lifetime.dispose,
  }
}
