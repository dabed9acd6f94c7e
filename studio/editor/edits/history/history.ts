import { ClusterRest } from '#core/cluster/cluster-rest'
import { askToLeave } from '#core/dialogs/question'
import { LEAVING, type LeavingReason } from '#libs/leaving'
import { watch } from 'vue'
import { createConsoleFeed } from './console-feed'
import type { Drafts } from '../drafts/drafts'
import type { Foundation } from '../../ground/foundation'
import { createLifetime } from '#core/events/lifetime'
import BPFooter from './BPFooter.vue'
import { createChangedActions } from './changed-actions'
import { createConnection } from './connection'
import type { Journal } from '../journal/journal'
import { keepJournal } from '../journal/keep-journal'
import { createReset } from './reset'
import { createSave } from './save'
import { createUndo } from './undo'

type HistoryOptions = Foundation & { journal: Journal; drafts: Drafts }

/** The room that undoes, saves and resets the operator's changes. */
export function createHistory(options: HistoryOptions) {
  const { blocks, canEdit, hub, isReadOnly, journal, drafts, panels, state } = options
  const lifetime = createLifetime()
  lifetime.own(blocks.onChange(journal.savePoint.follow))

  const changes = createChangedActions(options)
  const connection = createConnection(hub, lifetime)
  lifetime.own(changes.dispose)

  const { save, saveOnly, savingActions, isHeldUp } = createSave({ ...options, changes, connection })
  const { reset, resettingActions } = createReset({ ...options, changes })
  lifetime.own(drafts.onSwitched(saveOnly))

  function reasonToStay(): LeavingReason | undefined {
    // A reset goes only after earlier edits, and not at all if the page ends before that.
    if (resettingActions.value) return 'resetting'
    if (isHeldUp()) return savingActions.value ? 'saving' : 'unsaved'
    return undefined
  }
  function beforeUnload(event: BeforeUnloadEvent): void {
    const reason = reasonToStay()
    if (!reason || event.defaultPrevented) return
    event.preventDefault()
    event.returnValue = reason
  }
  lifetime.listen(window, 'beforeunload', beforeUnload)

  const host = ClusterRest.customHost
  const keep = (blueprintGuid = '') => {
    if (!blueprintGuid || isReadOnly.value) return
    const stop = keepJournal(journal, { host, blueprintGuid })
    // The journal is kept until a paste that is on its way has ended, since that is a step too.
    lifetime.own(() => void drafts.finishAdding().then(stop))
  }
  lifetime.own(watch(() => state.blueprint?._meta.guid, keep))

  const { selfChangedActions } = changes
  const consoleFeed = createConsoleFeed(options)
  const isAtWork = () => savingActions.value || consoleFeed.consoleMessageCount.value > 0
  const hasUse = () => selfChangedActions.size > 0 || isAtWork() || journal.revisionState.canRedo
  // The footer is loaded with the editor: when it is first shown, there may be no connection.
  panels.push({
    component: BPFooter,
    shown: () => canEdit() && !state.isLoading && hasUse(),
  })

  return {
    ...createUndo(options),
    /** Asks before a reset is left alone that isn't done yet. */
    async mayLeave(): Promise<boolean> {
      const { text, title } = LEAVING.resetting
      return !resettingActions.value || askToLeave(text, title, () => resettingActions.value)
    },
    /** What is being reset isn't saved on the way, also not by its key. */
    async save(): Promise<void> {
      if (!resettingActions.value) await save()
    },
    savingActions,
    reset,
    resettingActions,
    changedActions: changes.changedActions,
    selfChangedActions,
    consoleFeed,
    dispose: lifetime.dispose,
  }
}

export type History = ReturnType<typeof createHistory>
