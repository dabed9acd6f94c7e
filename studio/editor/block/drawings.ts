import type { Component } from 'vue'
import BlueprintAction from './BlueprintAction.vue'
import BlueprintActionGroup from './BlueprintActionGroup.vue'
import WarningIcon from './WarningIcon.vue'

/** Components for blocks that don't look like the others. Each gets its `guid`. */
const DRAWINGS: Readonly<Record<string, Component>> = {
  group: BlueprintActionGroup,
  comment_warning_icon: WarningIcon,
}

export const drawingOf = (type = ''): Component => (Object.hasOwn(DRAWINGS, type) && DRAWINGS[type]) || BlueprintAction
