import type { FileIcon } from './file-icons'
import type { PinChange } from './pin-changes'
import type { ActionRecord, ActionTypeDefinition } from './records'
import { ADDRESS_ROWS } from './setting-rows/address-rows'
import { attributeLines } from './setting-rows/attribute-lines'
import { CHOICE_ROWS } from './setting-rows/choice-rows'
import { PAGE_ROWS } from './setting-rows/page-rows'
import { VALUE_ROWS } from './setting-rows/value-rows'

/** What a tap does. */
export type Tap =
  /** `toggles`: a second tap closes it again. */
  | { readonly popup: string; readonly payload?: unknown; readonly toggles?: true }
  /** One of `block/head/commands.ts`. */
  | { readonly command: string; readonly argument?: string }
  | { readonly change: PinChange }

/** An icon of `BlockIcon.ts`. */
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

/** One line under a block's title: what is chosen, or what is still to choose. */
export interface SettingLine {
  readonly icon?: IconName
  readonly text: string
  /** At the right end, where the text is a name. */
  readonly value?: string
  /** The text stands for a choice that may stay open. */
  readonly isEmpty?: true
  /** Nothing is chosen yet, and the block needs it. */
  readonly isNeeded?: true
  /** A label, shown in small letters. What people have named keeps the letters that they typed. */
  readonly isLabel?: true
  /** It belongs to the line above. */
  readonly isIndented?: true
  readonly tap?: Tap
  /** Narrow ones beside it. */
  readonly buttons?: readonly SettingButton[]
}

export interface SettingContext {
  readonly block: ActionRecord
  readonly definition: ActionTypeDefinition
  /** The cluster's. */
  readonly timezone?: string
}

export interface SettingRow {
  shown(context: SettingContext): unknown
  lines(context: SettingContext): SettingLine | readonly SettingLine[]
}

/** In drawing order. */
const SETTING_ROWS: readonly SettingRow[] = [...ADDRESS_ROWS, ...PAGE_ROWS, ...CHOICE_ROWS, ...VALUE_ROWS]

/** Pins lie below the lines, so what is drawn and what is counted must both come from here. */
export const settingLines = (context: SettingContext): readonly SettingLine[] => [
  ...attributeLines(context.block),
  ...SETTING_ROWS.flatMap((row) => (row.shown(context) ? row.lines(context) : [])),
]
