import { insisting } from '#components/form/refusal'
import { tellWindows } from '#core/blueprints/blueprint-channel'
import type { BroadcastMessage } from '#core/cluster/cluster-socket'
import { isObject } from '#libs/values'
import type { Cluster } from '../../ground/cluster'
import type { Foundation } from '../../ground/foundation'
import type { Edits } from './edits'
import { notifyRefusal } from './refusal-notice'

export type ActivationOptions = Pick<Foundation, 'blocks' | 'canEdit' | 'cluster' | 'isReadOnly' | 'notify' | 'state'> &
  Pick<Edits, 'updateActions'>

/** After this time the changed blocks have been drawn, and their writes have begun. */
const BEFORE_SAVE_MS = 300

/** Switches the blueprint on the cluster. Without an answer it asks again, since the first request may be lost. */
export function switchBlueprint(cluster: Cluster, guid: string, active: boolean): Promise<unknown> {
  const path = `blueprints/update/set/${active ? 'active' : 'inactive'}/${encodeURIComponent(guid)}`
  return insisting(() => cluster.request('PUT', path))
}

/** Switches the blueprint on and off for the operator, with the blocks that start it. */
export function createActivation(options: ActivationOptions) {
  const { blocks, canEdit, cluster, isReadOnly, notify, state, updateActions } = options
  const savers = new Set<(guids: readonly string[]) => unknown>()

  /** The blocks that start the blueprint, without removed ones. */
  const startersOf = () =>
    [...blocks.records.values()].filter(
      ({ type, is_removed }) => !is_removed && state.buttonActivationEvents.includes(type),
    )

  /** Switches the blocks that start the blueprint, and saves them. */
  async function toggleActiveInActions(active: boolean): Promise<void> {
    const starting = startersOf()
    const description = active ? 'Activated blueprint' : 'Deactivated blueprint'
    // Somebody may have the right to switch a blueprint and not to edit it.
    if (canEdit())
      updateActions(
        starting.map((block) => ({ ...block, active })),
        { description },
      )
    await new Promise((resolve) => setTimeout(resolve, BEFORE_SAVE_MS))
    const guids = starting.map(({ _meta }) => _meta.guid)
    await Promise.all(Array.from(savers, (save) => save(guids)))
  }

  function setActive(active: boolean): void {
    if (state.blueprint) state.blueprint = { ...state.blueprint, active }
  }

  /** The other windows on the blueprint show it too. */
  const tellSwitched = (active: boolean): void =>
    tellWindows(cluster, state.blueprint?._meta.guid ?? '', 'blueprint-switched', { active })

  return {
    /** `save` gets the blocks that start the blueprint after each switch, and saves no other unsaved work. */
    onSwitched(save: (guids: readonly string[]) => unknown): () => void {
      savers.add(save)
      return () => void savers.delete(save)
    },
    /** How many of the blocks that start the blueprint have unsaved changes: these are saved with the switch. */
    unsavedStarters: (): number => startersOf().filter(({ modified_user }) => modified_user).length,
    broadcastSwitched({ message }: BroadcastMessage): void {
      if (isObject(message) && typeof message.active === 'boolean') setActive(message.active)
    },

    async activate(): Promise<void> {
      const guid = state.blueprint?._meta.guid
      if (isReadOnly.value || !guid) return
      try {
        await switchBlueprint(cluster, guid, true)
      } catch (error) {
        return notifyRefusal(notify, error, 'The blueprint could not be activated')
      }
      setActive(true)
      tellSwitched(true)
      notify({ text: 'Activated', tone: 'green', seconds: 4 })
      await toggleActiveInActions(true)
    },

    /** Shows the blueprint as switched off. The dialog that asked the operator has told the cluster already. */
    async deactivate(localOnly?: unknown): Promise<void> {
      if (isReadOnly.value) return
      setActive(false)
      if (localOnly === true) return
      tellSwitched(false)
      await toggleActiveInActions(false)
    },
  }
}
