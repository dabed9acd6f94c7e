import { roomWidth } from '#core/window/room'
import { shallowRef } from 'vue'

const WIDTH = 272

/** One tooltip for all elements inside another one that have a `data-tip`. */
export function useTip() {
  const tip = shallowRef<{ readonly text: string; readonly x: number; readonly y: number } | null>(null)

  const hideTip = (): void => void (tip.value = null)

  function showTip({ target }: Event): void {
    const element = (target as Element).closest<HTMLElement>('[data-tip]')
    const text = element?.dataset.tip
    if (!element || !text) return hideTip()
    const { left, bottom } = element.getBoundingClientRect()
    const x = Math.max(8, Math.min(left, roomWidth() - WIDTH))
    tip.value = { text, x: Math.round(x), y: Math.round(bottom + 6) }
  }

  return { tip, showTip, hideTip }
}
