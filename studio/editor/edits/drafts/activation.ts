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

/** The changed blocks have been drawn, and their writes have begun. */
const BEFORE_SAVE_MS = 300

/** Tells the cluster. A request without an answer may have switched the blueprint, or do so any moment. */
export function switchBlueprint(cluster: Cluster, guid: string, active: boolean): Promise<unknown> {
  const path = `blueprints/update/set/${active ? 'active' : 'inactive'}/${encodeURIComponent(guid)}`
  return insisting(() => cluster.request('PUT', path))
}

/** Switches the blueprint on and off, with the blocks that start it. */
export function createActivation(options: ActivationOptions) {
  const { blocks, canEdit, cluster, isReadOnly, notify, state, updateActions } = options
  const savers = new Set<(guids: readonly string[]) => unknown>()

  /** An unsaved removal stays one. */
  const startersOf = () =>
    [...blocks.records.values()].filter(
      ({ type, is_removed }) => !is_removed && state.buttonActivationEvents.includes(type),
    )

  /** Settles with the save. */
  async function toggleActiveInActions(active: boolean): Promise<void> {
    const starting = startersOf()
    const description = active ? 'Activated blueprint' : 'Deactivated blueprint'
    // To switch a blueprint is a right of its own.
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
    /** Whoever can save the blueprint then saves the blocks that start it, and no other unsaved work. */
    onSwitched(save: (guids: readonly string[]) => unknown): () => void {
      savers.add(save)
      return () => void savers.delete(save)
    },
    /** So many of the blocks that start the blueprint have unsaved changes, which are saved with the switch. */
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

    /** The cluster has done it already: whoever asked the operator also told the cluster. */
    async deactivate(localOnly?: unknown): Promise<void> {
      if (isReadOnly.value) return
      setActive(false)
      if (localOnly === true) return
      tellSwitched(false)
      await toggleActiveInActions(false)
    },
  }
}
