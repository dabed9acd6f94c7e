import { defineAsyncComponent, type Component } from 'vue'
import { TEXT_POPUPS } from './text/text-popups'

const TextPopup = defineAsyncComponent(() => import('./text/TextPopup.vue'))
const ActionJson = defineAsyncComponent(() => import('./ActionJson.vue'))

/**
 * The popups that a block opens, by popup type, loaded when first shown; rooms above add theirs to `popups.table`. Each
 * gets its block's record as `action`, its own `type`, what it was opened for as `payload`, and emits `toggle` to close.
 * What else it needs it takes from `useEditor()`. A type without a line opens nothing.
 */
export const POPUPS: Readonly<Record<string, Component>> = {
  ...Object.fromEntries(Object.keys(TEXT_POPUPS).map((type) => [type, TextPopup])),
  actionMenu: defineAsyncComponent(() => import('./menu/ActionMenu.vue')),
  actionJSON: ActionJson,
  simulation: ActionJson,
  addValueModal: defineAsyncComponent(() => import('./AddValueToArray.vue')),
}
