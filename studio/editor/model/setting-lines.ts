import type { FileIcon } from './file-icons'
import type { PinChange } from './pin-changes'
import type { ActionRecord, ActionTypeDefinition } from './records'
import { ADDRESS_ROWS } from './setting-rows/address-rows'
import { attributeLines } from './setting-rows/attribute-lines'
import { CHOICE_ROWS } from './setting-rows/choice-rows'
import { PAGE_ROWS } from './setting-rows/page-rows'
import { VALUE_ROWS } from './setting-rows/value-rows'

/** What happens at a tap: a popup opens, a command runs, or the block's pins change. */
export type Tap =
  /** `toggles`: a second tap closes the popup. */
  | { readonly popup: string; readonly payload?: unknown; readonly toggles?: true }
  /** A command of `block/head/commands.ts`. */
  | { readonly command: string; readonly argument?: string }
  | { readonly change: PinChange }

/** The icons of `BlockIcon.ts`. */
export type IconName =
  | FileIcon
  | 'broom'
  | 'check'
  | 'clipboard'
  | 'code'
  | 'cross'
  | 'database'
  | 'down'
  | 'eye'
  | 'file'
  | 'filter'
  | 'function'
  | 'function-here'
  | 'git-branch'
  | 'globe'
  | 'keyboard'
  | 'languages'
  | 'list'
  | 'lock'
  | 'menu'
  | 'minus'
  | 'move'
  | 'notice'
  | 'outdated'
  | 'page'
  | 'paint'
  | 'palette'
  | 'pencil'
  | 'play'
  | 'plug'
  | 'plus'
  | 'timer'
  | 'trash'
  | 'unlock'
  | 'up'
  | 'upload'
  | 'user'
  | 'warning'
  | 'windows'

export interface SettingButton {
  readonly icon: IconName
  readonly label: string
  readonly tap: Tap
}

/** One line under a block's title: a choice, or the request to make one. */
export interface SettingLine {
  readonly icon?: IconName
  readonly text: string
  /** The value at the right end, if the text is its name. */
  readonly value?: string
  /** Whether the text asks for a choice that may stay open. */
  readonly isEmpty?: true
  /** Whether the text asks for a choice that the block needs. */
  readonly isNeeded?: true
  /** Whether the text is a label, shown in small letters. Names that people typed keep their letters. */
  readonly isLabel?: true
  /** Whether the line belongs to the one above. */
  readonly isIndented?: true
  readonly tap?: Tap
  /** Narrow buttons beside the line. */
  readonly buttons?: readonly SettingButton[]
}

export interface SettingContext {
  readonly block: ActionRecord
  readonly definition: ActionTypeDefinition
  /** The time zone of the cluster. */
  readonly timezone?: string
}

export interface SettingRow {
  shown(context: SettingContext): unknown
  lines(context: SettingContext): SettingLine | readonly SettingLine[]
}

/** The rows, in drawing order. */
const SETTING_ROWS: readonly SettingRow[] = [...ADDRESS_ROWS, ...PAGE_ROWS, ...CHOICE_ROWS, ...VALUE_ROWS]

/** The lines of a block. Both the drawing and the places of the pins below go by this list. */
export const settingLines = (context: SettingContext): readonly SettingLine[] => [
  ...attributeLines(context.block),
  ...SETTING_ROWS.flatMap((row) => (row.shown(context) ? row.lines(context) : [])),
]
