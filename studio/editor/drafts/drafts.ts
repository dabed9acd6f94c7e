import { ClusterRest } from '#core/cluster-rest'
import { reactive } from 'vue'
import type { Foundation } from '../foundation'
import type { Journal } from '../journal/journal'
import { createLifetime } from '../lifetime'
import { createActivation } from './activation'
import { createBlueprintInfo } from './blueprint-info'
import { createBroadcasts } from './broadcasts'
import { createChangedElsewhere } from './changed-elsewhere'
import { createEdits } from './edits'
import { createHeldBlocks } from './held-blocks'
import { createStoreAction } from './store-action'
import { emptyValidationState } from './validation-state'
import { createWrites } from './writes'

export type DraftsOptions = Foundation & { journal: Pick<Journal, 'record' | 'isAsSaved'> }

/** The room between the canvas and the cluster: it keeps the two alike, and knows nothing of how blocks are drawn. */
export function createDrafts(options: DraftsOptions) {
  const { hub, notify } = options
  const lifetime = createLifetime()
  const home = ClusterRest.customHost
  const isAtHome = () => ClusterRest.customHost === home
  let isOpen = true
  let isConnected = true

  const validation = reactive(emptyValidationState())
  const writes = createWrites({ ...options, validation, isAtHome, isConnected: () => isConnected })
  const edits = createEdits({ ...options, ...writes })
  const held = createHeldBlocks({ ...options, validation, writes })
  const changedElsewhere = createChangedElsewhere(options)
  const broadcasts = createBroadcasts({ ...options, validation, writes, held, changedElsewhere })
  const activation = createActivation({ ...options, ...edits })

  lifetime.follow(hub, 'connection:state', (state: string) => void (isConnected = state === 'open'))
  lifetime.follow(hub, 'connection:socket:changed', broadcasts.noteSocket)
  lifetime.follow(hub, 'bp:save:started', broadcasts.noteOwnCommit)
  lifetime.follow(hub, 'blueprint:deactivate', activation.deactivate)

  /** What is kept here only would go with the window. */
  function beforeUnload(event: BeforeUnloadEvent): void {
    writes.flush()
    if ((isOpen && validation.held.size) || (writes.hasUnsent() && !isConnected)) event.preventDefault()
  }
  const leaving = createLifetime()
  leaving.listen(window, 'beforeunload', beforeUnload)
  leaving.listen(window, 'pagehide', writes.flush)
  lifetime.own(async () => {
    isOpen = false
    const { size } = validation.held
    await writes.sendAll()
    leaving.dispose()
    if (validation.held.size > size) notify('Your last changes to the blueprint you left could not be saved.', 'red')
  })

  return {
    ...edits,
    ...writes,
    ...held,
    ...activation,
    ...broadcasts,
    validation,
    storeAction: createStoreAction({ ...options, isAtHome, isOpen: () => isOpen }),
    updateBlueprint: createBlueprintInfo(options),
    dispose: lifetime.dispose,
  }
}

export type Drafts = ReturnType<typeof createDrafts>
