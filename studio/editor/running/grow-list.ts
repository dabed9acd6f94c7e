import { ref } from 'vue'

/** In pixels before the end of the list. */
const SOON = 600

/** A list of thousands begins with some rows, and has more when its end comes near. */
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
