import { Utils } from '#core/utils'
import { defineAsyncComponent, h, shallowRef } from 'vue'
import type { Foundation } from '../ground/foundation'

const DISMISSED = 'hardware_acceleration_dismissed'

const HardwareAccelerationPopup = defineAsyncComponent(() => import('./HardwareAccelerationPopup.vue'))

/** Offers a tip once, on computers whose graphics hardware is known to slow the canvas down. */
export function createPerformanceTip(
  { panels, state }: Pick<Foundation, 'panels' | 'state'>,
  storage: Pick<Storage, 'getItem' | 'setItem'> = localStorage,
): void {
  const isOffered = storage.getItem('tips_introduction') === '1' && storage.getItem(DISMISSED) !== '1'
  const shown = shallowRef(isOffered && Utils.checkHardwareAccelerationStatus() === true)

  function disregard(): void {
    shown.value = false
    storage.setItem(DISMISSED, '1')
  }
  panels.push({
    component: () => h(HardwareAccelerationPopup, { onClose: disregard }),
    shown: () => shown.value && !state.isLoading,
  })
}
