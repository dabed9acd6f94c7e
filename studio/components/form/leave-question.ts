import { askToLeave } from '#core/question'
import { onBeforeUnmount } from 'vue'
import { onBeforeRouteLeave, onBeforeRouteUpdate } from 'vue-router'

/** Typed changes are not lost to a slip: who goes to another page, signs out, reloads or closes the window is asked first. */
export function useLeaveQuestion(hasChanges: () => boolean): void {
  const mayLeave = () => !hasChanges() || askToLeave('Your changes are not saved yet.')
  onBeforeRouteLeave(mayLeave)
  onBeforeRouteUpdate((to, from) => to.path === from.path || mayLeave())

  const onUnload = (event: Event) => hasChanges() && event.preventDefault()
  window.addEventListener('beforeunload', onUnload)
  onBeforeUnmount(() => window.removeEventListener('beforeunload', onUnload))
}
