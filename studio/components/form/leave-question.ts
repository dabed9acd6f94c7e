import { useListener } from '#core/events/use-listener'
import { Logger } from '#core/events/logger'
import { askToLeave } from '#core/dialogs/question'
import type { LeavingReason } from '#libs/leaving'
import { messageOf } from '#libs/values'
import { onBeforeRouteLeave, onBeforeRouteUpdate, type RouteLocationNormalized } from 'vue-router'

const log = new Logger('Form')
const KEPT: LeavingReason = 'kept'

/** The page that the operator has agreed to go to. Other parts of this page that have changes don't ask again. */
let agreedTo: RouteLocationNormalized | null = null

interface KeptChanges {
  /** Do the changes outlive the window? */
  isKept(): boolean
  /** Drops the changes, as the operator goes on without them. */
  giveUp(): void
}

/** The window stays until its operator has agreed. What is `isKept` is back when the page is opened again. */
export function askBeforeUnload(event: BeforeUnloadEvent, isKept = false): void {
  event.preventDefault()
  // Another part of the page may hold what is lost.
  if (isKept) event.returnValue ||= KEPT
  else if (event.returnValue === KEPT) event.returnValue = 'lost'
  else event.returnValue ||= 'lost'
}

/**
 * Asks before changes that only this page holds are lost: when the operator goes to another page, signs out, reloads or
 * closes the window. `text` says what would be lost. With `kept` the changes are back after the window was closed or a
 * new sign-in was needed; going on to another page drops them for good.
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

  useListener(window, 'beforeunload', (event) => void (hasChanges() && askBeforeUnload(event, kept?.isKept())))
}
