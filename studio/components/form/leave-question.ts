import { ask } from '#core/question'
import { onBeforeUnmount } from 'vue'
import { onBeforeRouteLeave, onBeforeRouteUpdate } from 'vue-router'

/** Typed changes are not lost to a slip: who goes to another page, reloads or closes the window is asked first. */
export function useLeaveQuestion(hasChanges: () => boolean): void {
  const mayLeave = () =>
    !hasChanges() ||
    ask({ title: 'Leave this page?', text: 'Your changes are not saved yet.', yes: 'Leave', no: 'Stay' })
  onBeforeRouteLeave(mayLeave)
  onBeforeRouteUpdate((to, from) => to.path === from.path || mayLeave())

  const onUnload = (event: Event) => hasChanges() && event.preventDefault()
  window.addEventListener('beforeunload', onUnload)
  onBeforeUnmount(() => window.removeEventListener('beforeunload', onUnload))
}
