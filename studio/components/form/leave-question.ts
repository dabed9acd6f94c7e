import { useListener } from '#core/events/use-listener'
import { Logger } from '#core/events/logger'
import { askToLeave } from '#core/dialogs/question'
import type { LeavingReason } from '#libs/leaving'
import { messageOf } from '#libs/values'
import { onBeforeRouteLeave, onBeforeRouteUpdate, type RouteLocationNormalized } from 'vue-router'

const log = new Logger('Form')
const KEPT: LeavingReason = 'kept'

/** Where the operator has agreed to go: other parts of the page, with changes of their own, don't ask again. */
let agreedTo: RouteLocationNormalized | null = null

interface KeptChanges {
  /** They outlive the window. */
  isKept(): boolean
  /** The operator goes on without them. */
  giveUp(): void
}

/**
 * What only this page holds is not lost to a slip: who goes to another page, signs out, reloads or closes the window is
 * asked first. `text` says what would be lost. With `kept` it is back when the window was closed, or the operator had to
 * sign in again; who goes on to another page leaves it for good.
 */
export function useLeaveQuestion(
  look: () => boolean,
  text = 'Your changes are not saved yet.',
  kept?: KeptChanges,
): void {
  function hasChanges(): boolean {
    try {
      return look()
    } catch (error) {
      // A page that stumbles over a record can still be left, and what was typed there may be worth the question.
      log.error('Could not look for changes:', messageOf(error))
      return true
    }
  }
  async function mayLeave(to: RouteLocationNormalized, from: RouteLocationNormalized): Promise<boolean> {
    if (!hasChanges()) return true
    if (agreedTo !== to && !(await askToLeave(text, undefined, hasChanges))) return false
    agreedTo = to
    if (to.params.host === from.params.host) kept?.giveUp()
    return true
  }
  onBeforeRouteLeave(mayLeave)
  onBeforeRouteUpdate((to, from) => to.path === from.path || mayLeave(to, from))

  function onUnload(event: BeforeUnloadEvent): void {
    if (!hasChanges()) return
    event.preventDefault()
    // Another part of the page may hold what is lost.
    if (kept?.isKept()) event.returnValue ||= KEPT
    else if (event.returnValue === KEPT) event.returnValue = 'lost'
    else event.returnValue ||= 'lost'
  }
  useListener(window, 'beforeunload', onUnload)
}
