import { ref } from 'vue'

/** How near the end of the list may come before more rows are added, in pixels. */
const SOON = 600

/** Shows the first rows of a long list, and adds more when its end comes near. */
export function useGrowingList(step: number, first = step) {
  const most = ref(Math.max(step, first))
  return {
    most,
    startOver: (): void => void (most.value = step),
    scrolled({ currentTarget }: Event): void {
      const { scrollHeight, scrollTop, clientHeight } = currentTarget as HTMLElement
      if (scrollHeight - scrollTop - clientHeight < SOON) most.value += step
    },
  }
}
