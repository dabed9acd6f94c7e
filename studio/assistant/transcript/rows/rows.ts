import type { Component } from 'vue'
import type { ItemKind } from '../items'
import AnswerRow from './AnswerRow.vue'
import BlueprintRow from './BlueprintRow.vue'
import ChartRow from './ChartRow.vue'
import ErrorRow from './ErrorRow.vue'
import FeaturesRow from './FeaturesRow.vue'
import LanesRow from './LanesRow.vue'
import StoppedRow from './StoppedRow.vue'
import UserRow from './UserRow.vue'
import WorkRow from './WorkRow.vue'

/** What draws each kind of item. It is handed the item and its revision. */
export const ROWS: Readonly<Record<ItemKind, Component>> = {
  user: UserRow,
  assistant: AnswerRow,
  work: WorkRow,
  chart: ChartRow,
  error: ErrorRow,
  stopped: StoppedRow,
  'new-features': FeaturesRow,
  blueprint: BlueprintRow,
  lanes: LanesRow,
}
