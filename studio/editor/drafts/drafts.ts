/*
 * Builds the parts that carry edits between canvas and cluster, and joins their methods into one
 * object. They share one validation state, one store of kept edits and one set of writes, so each
 * part is created after those it is handed. Hub events keep the connection state and the
 * broadcasts up to date. Disposal still sends what is left before the window's listeners go.
 */
import { ClusterRest } from '#core/cluster-rest'
import { ClusterSocket } from '#core/cluster-socket'
import { reactive, watch } from 'vue'
import type { Foundation } from '../foundation'
import type { Journal } from '../journal/journal'
import { createLifetime } from '../lifetime'
import { createActivation } from './activation'
import { createBlueprintInfo } from './blueprint-info'
import { createBroadcasts } from './broadcasts'
import { createChangedElsewhere } from './changed-elsewhere'
import { createEdits } from './edits'
import { createHeldBlocks } from './held-blocks'
import { createKeptEdits } from './kept-edits'
import { createPutBack } from './put-back'
import { createStoreAction } from './store-action'
import { emptyValidationState, heldGuids } from './validation-state'
import { createWrites } from './writes'

export type DraftsOptions = Foundation & { journal: Pick<Journal, 'record' | 'isAsSaved'> }

/** The room between the canvas and the cluster: it keeps the two alike, and knows nothing of how blocks are drawn. */
export function createDrafts(options: DraftsOptions) {
  const { hub, notify, state, username } = options
  const lifetime = createLifetime()
  // Fixed at creation, so that a later change of host or user shows up as a difference in
  // `isAtHome`.
  const [host, user] = [ClusterRest.customHost, username()]
  /** What one user did is never written in the name of another. */
  const isAtHome = () => ClusterRest.customHost === host && username() === user
  let isOpen = true
  // At the start anything but `closed` counts as connected; after the first event only `open`
  // does.
  let isConnected = ClusterSocket.state !== 'closed'

  const validation = reactive(emptyValidationState())
  const kept = createKeptEdits({ host, user, blueprint: () => state.blueprint?._meta.guid })
  const writes = createWrites({ ...options, validation, kept, isAtHome, isConnected: () => isConnected })
  const edits = createEdits({ ...options, ...writes })
  const held = createHeldBlocks({ ...options, validation, writes })
  const changedElsewhere = createChangedElsewhere(options)
  const broadcasts = createBroadcasts({ ...options, validation, writes, held, changedElsewhere })
  const activation = createActivation({ ...options, ...edits })
  // Gets the held guids as they were before the change. Those with a write still pending are left
  // out, so their kept edits stay.
  const forgetSettled = (_: unknown, before: readonly string[]) =>
    kept.forget(before.filter((guid) => !writes.isPending(guid)))
  lifetime.own(watch(() => heldGuids(validation), forgetSettled))

  // This `state` is the connection's and hides the editor's own.
  lifetime.follow(hub, 'connection:state', (state) => void (isConnected = state === 'open'))
  lifetime.follow(hub, 'connection:socket:changed', broadcasts.noteSocket)
  lifetime.follow(hub, 'bp:save:started', broadcasts.noteOwnCommit)
  lifetime.follow(hub, 'bp:restore:started', broadcasts.noteOwnRestore)
  lifetime.follow(hub, 'blueprint:deactivate', activation.deactivate)

  /** What is kept here only would go with the window. */
  function beforeUnload(event: BeforeUnloadEvent): void {
    writes.flush()
    // Held blocks count only while the blueprint is open. Unsent writes have just been flushed, so
    // they hold the window back only without a connection.
    if ((isOpen && validation.held.size) || (writes.hasUnsent() && !isConnected)) event.preventDefault()
  }
  // A lifetime of its own, as these listeners must outlast the other one until the last writes are
  // through.
  const leaving = createLifetime()
  leaving.listen(window, 'beforeunload', beforeUnload)
  leaving.listen(window, 'pagehide', writes.flush)
  lifetime.own(async () => {
    isOpen = false
    // Counted before sending, so that only newly held blocks bring the notice: from 2 to 3 it
    // shows, from 2 to 2 it doesn't.
    const { size } = validation.held
    await writes.sendAll()
    leaving.dispose()
    const more = (await kept.close()) ? ' They come back when you open it again.' : ''
    if (validation.held.size > size)
      notify({ text: `Your last changes to the blueprint you left could not be saved.${more}`, tone: 'red' })
  })

  // Where two parts share a method name, the one spread later wins.
  return {
    ...edits,
    ...writes,
    ...held,
    ...activation,
    ...broadcasts,
    ...createPutBack({ ...options, ...edits, ...held, kept, isOpen: () => isOpen }),
    validation,
    /** The operator leaves without them, knowingly. */
    giveUpHeld: (): void => kept.forget(heldGuids(validation)),
    storeAction: createStoreAction({ ...options, isAtHome, isOpen: () => isOpen }),
    updateBlueprint: createBlueprintInfo(options),
    dispose: lifetime.dispose,
  }
}

export type Drafts = ReturnType<typeof createDrafts>
