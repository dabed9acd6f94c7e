import { Logger } from '#core/events/logger'
import { askToLeave } from '#core/dialogs/question'
import { messageOf } from '#libs/values'
import { onBeforeUnmount } from 'vue'
import { onBeforeRouteLeave, onBeforeRouteUpdate, type RouteLocationNormalized } from 'vue-router'

const log = new Logger('Form')

/** Where the operator has agreed to go: other parts of the page, with changes of their own, don't ask again. */
let agreedTo: RouteLocationNormalized | null = null

/**
 * What only this page holds is not lost to a slip: who goes to another page, signs out, reloads or closes the window is
 * asked first. `text` says what would be lost.
 */
export function useLeaveQuestion(look: () => boolean, text = 'Your changes are not saved yet.'): void {
  function hasChanges(): boolean {
    try {
      return look()
    } catch (error) {
      // A page that stumbles over a record can still be left, and what was typed there may be worth the question.
      log.error('Could not look for changes:', messageOf(error))
      return true
    }
  }
  async function mayLeave(to: RouteLocationNormalized): Promise<boolean> {
    if (!hasChanges() || agreedTo === to) return true
    const isMeant = await askToLeave(text, undefined, hasChanges)
    if (isMeant) agreedTo = to
    return isMeant
  }
  onBeforeRouteLeave(mayLeave)
  onBeforeRouteUpdate((to, from) => to.path === from.path || mayLeave(to))

  const onUnload = (event: Event) => hasChanges() && event.preventDefault()
  window.addEventListener('beforeunload', onUnload)
  onBeforeUnmount(() => window.removeEventListener('beforeunload', onUnload))
}
