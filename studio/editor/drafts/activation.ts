import type { Foundation } from '../foundation'
import { createListeners } from '../listeners'
import type { Edits } from './edits'
import { notifyRefusal } from './refusal-notice'

export type ActivationOptions = Pick<Foundation, 'blocks' | 'canEdit' | 'cluster' | 'isReadOnly' | 'notify' | 'state'> &
  Pick<Edits, 'updateActions'>

/** The changed blocks have been drawn, and their writes have begun. */
const BEFORE_SAVE_MS = 300

/** Switches the blueprint on and off, with the blocks that start it. */
export function createActivation(options: ActivationOptions) {
  const { blocks, canEdit, cluster, isReadOnly, notify, state, updateActions } = options
  const saves = createListeners<[guids: readonly string[]]>()

  async function toggleActiveInActions(active: boolean): Promise<void> {
    const starting = [...blocks.records.values()].filter(({ type }) => state.buttonActivationEvents.includes(type))
    const description = active ? 'Activated blueprint' : 'Deactivated blueprint'
    // To switch a blueprint is a right of its own.
    if (canEdit())
      updateActions(
        starting.map((block) => ({ ...block, active })),
        { description },
      )
    await new Promise((resolve) => setTimeout(resolve, BEFORE_SAVE_MS))
    saves.tell(starting.map(({ _meta }) => _meta.guid))
  }

  function setActive(active: boolean): void {
    if (state.blueprint) state.blueprint = { ...state.blueprint, active }
  }

  return {
    /** Whoever can save the blueprint then saves the blocks that start it, and no other unsaved work. */
    onSwitched: saves.add,

    async activate(): Promise<void> {
      const guid = state.blueprint?._meta.guid
      if (isReadOnly.value || !guid) return
      try {
        await cluster.request('PUT', `blueprints/update/set/active/${encodeURIComponent(guid)}`)
      } catch (error) {
        return notifyRefusal(notify, error, 'The blueprint could not be activated')
      }
      setActive(true)
      notify({ text: 'Activated', tone: 'green', seconds: 4 })
      await toggleActiveInActions(true)
    },

    /** The cluster has done it already: whoever asked the operator also told the cluster. */
    async deactivate(localOnly?: unknown): Promise<void> {
      if (isReadOnly.value) return
      setActive(false)
      if (localOnly !== true) await toggleActiveInActions(false)
    },
  }
}
