import { defineAsyncComponent, type Component } from 'vue'
import { TEXT_POPUPS } from './text/text-popups'

const TextPopup = defineAsyncComponent(() => import('./text/TextPopup.vue'))
const ActionJson = defineAsyncComponent(() => import('./ActionJson.vue'))

/**
 * Every popup that a block opens, by popup type, loaded when first shown. It gets its block's record as `action`, its
 * own `type`, what it was opened for as `payload`, and emits `toggle` to close. What else it needs it takes from
 * `useEditor()`. A type without a line opens nothing.
 */
export const POPUPS: Readonly<Record<string, Component>> = {
  ...Object.fromEntries(Object.keys(TEXT_POPUPS).map((type) => [type, TextPopup])),
  actionMenu: defineAsyncComponent(() => import('./menu/ActionMenu.vue')),
  actionJSON: ActionJson,
  simulation: ActionJson,
  simulationsettings: defineAsyncComponent(() => import('../running/settings/SimulationSettings.vue')),
  usersimulation: defineAsyncComponent(() => import('../running/settings/UserSimulationSelector.vue')),
  addValueModal: defineAsyncComponent(() => import('./AddValueToArray.vue')),
}
