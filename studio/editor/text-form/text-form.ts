import { askToLeave } from '#core/question'
import { messageOf } from '#libs/values'
import { defineAsyncComponent, shallowRef } from 'vue'
import type { Foundation } from '../foundation'
import { createLifetime } from '../lifetime'
import type { Loading } from '../loading/loading'

export type TextFormOptions = Pick<Foundation, 'hub' | 'notify' | 'panels' | 'state'> & {
  loading: Pick<Loading, 'refresh'>
}

const BpSourceView = defineAsyncComponent(() => import('./BpSourceView.vue'))

/** Which of its two views the page shows: the canvas, or the blueprint as text. */
export function createTextForm({ hub, notify, panels, state, loading }: TextFormOptions) {
  const viewMode = shallowRef<'canvas' | 'code'>('canvas')
  /** An edited text survives a visit to the canvas. */
  const sourceViewMounted = shallowRef(false)
  /** It differs from the blueprint, and is nowhere else. */
  const isEdited = shallowRef(false)
  const lifetime = createLifetime()
  // Whoever shows a block means the canvas.
  lifetime.follow(hub, 'bp:view:search_make_item_active', () => void (viewMode.value = 'canvas'))
  panels.push({ component: BpSourceView, shown: () => sourceViewMounted.value && state.blueprint })

  return {
    viewMode,
    isEdited,
    dispose: lifetime.dispose,

    setViewMode(mode: 'canvas' | 'code'): void {
      viewMode.value = mode
      if (mode === 'code') sourceViewMounted.value = true
    },

    mayLeave: async (): Promise<boolean> =>
      !isEdited.value ||
      askToLeave('Its changes are not staged to the canvas yet, and are lost if you leave.', 'Leave the edited text?'),

    async onSourceStaged(): Promise<void> {
      try {
        await loading.refresh()
      } catch (error) {
        notify({ text: `The canvas could not be read again: ${messageOf(error)}`, tone: 'red' })
      }
    },
  }
}
