import { defineAsyncComponent, h, Transition } from 'vue'
import { createArranging, type ArrangingOptions } from './arranging/arranging'
import BlueprintExplorer from './explorer/BlueprintExplorer.vue'
import { createExplorer } from './explorer/explorer'
import { createFinder, type FinderOptions } from './finder/finder'
import SearchActions from './finder/SearchActions.vue'
import type { Foundation } from '../ground/foundation'
import { createLifetime } from '#core/events/lifetime'
import BpMinimap from './minimap/BpMinimap.vue'
import { createSideMenu } from './side-menu/side-menu'

type ToolsOptions = Foundation & ArrangingOptions & FinderOptions

const BlueprintMenu = defineAsyncComponent(() => import('./side-menu/BlueprintMenu.vue'))
const ConfirmAlignmentModal = defineAsyncComponent(() => import('./arranging/ConfirmAlignmentModal.vue'))
const GroupTitleModal = defineAsyncComponent(() => import('./arranging/GroupTitleModal.vue'))

/** The tools of the canvas: its map, its menu, the finder, the explorer and the tools for selected blocks. */
export function createTools(options: ToolsOptions) {
  const { panels, state, isReadOnly } = options
  const lifetime = createLifetime()
  const arranging = createArranging(options)
  const finder = createFinder(options)
  const sideMenu = createSideMenu(options)
  const explorer = createExplorer(options)
  for (const { dispose } of [arranging, finder, sideMenu, explorer]) lifetime.own(dispose)

  const slide = { name: 'editor-menu' }
  const slideRight = { enterFromClass: 'is-closed', leaveToClass: 'is-closed' }
  panels.push(
    { component: BpMinimap, shown: () => state.blueprint && !state.embedPreview && !state.is_canvas },
    { component: () => h(Transition, slide, () => sideMenu.active.value && h(BlueprintMenu)), shown: () => true },
    // These are loaded with the editor: letters that are typed right after the shortcut belong into their fields.
    {
      component: () => h(Transition, slideRight, () => explorer.active.value && h(BlueprintExplorer)),
      shown: () => state.blueprint && !state.embedPreview,
    },
    { component: SearchActions, shown: () => finder.isOpen.value && state.blueprint },
  )
  const {
    groupTitleModal,
    pendingAlignment,
    handleAlignmentConfirm: onConfirm,
    closeAlignmentModal: onClose,
  } = arranging
  const confirmAlignment = () => {
    const { type: alignmentType, count: itemCount } = pendingAlignment.value!
    return h(ConfirmAlignmentModal, { alignmentType, itemCount, onConfirm, onClose })
  }
  panels.push(
    { component: GroupTitleModal, shown: () => groupTitleModal.value && !isReadOnly.value },
    { component: confirmAlignment, shown: () => pendingAlignment.value },
  )

  return { arranging, explorer, finder, sideMenu, dispose: lifetime.dispose }
}

export type Tools = ReturnType<typeof createTools>
