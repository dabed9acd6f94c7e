import { excerpt } from '#components/format/texts'
import { beginOf } from '#libs/letters'
import { textOf } from '#libs/values'
import type { TextWidth } from './block-shape'
import { headTools, type HeadTool } from './head-tools'
import { invalidReason } from './invalid-reason'
import { settingLines, type SettingContext, type SettingLine } from './setting-lines'
import { isNamedFunction } from './setting-rows/type-groups'

/** The parts of a block above its pins. */
export interface HeadShape {
  readonly group: string
  readonly title: string
  readonly tools: readonly HeadTool[]
  readonly settings: readonly SettingLine[]
  /** Tells what the block still needs before it can run. Empty if it needs nothing. */
  readonly invalid: string
  readonly isDeprecated: boolean
}

// The measures of the style sheet's `.item > .box > header`: change them there and here together.
const BESIDE_TITLE = 24
const BESIDE_LINE = 32
const ICON = 21
const BUTTON = 24
/** A line with more letters than this is cut off at that width. */
const LONG = { letters: 40, width: 280 }

export const isLong = ({ text, value = '' }: SettingLine): boolean => text.length + value.length > LONG.letters

export function headShape(context: SettingContext, textWidth: TextWidth): HeadShape & { width: number } {
  const head = {
    ...headTitles(context),
    tools: headTools(context),
    settings: settingLines(context),
    invalid: invalidReason(context),
    isDeprecated: context.definition.deprecated === true,
  }
  const lineWidth = (line: SettingLine) => {
    const { icon, text, value, isNeeded, isIndented, buttons = [] } = line
    const icons = [icon, isNeeded, isIndented].filter(Boolean).length + (value ? 1 : 0)
    const texts = isLong(line) ? LONG.width : textWidth(text, 'label') + textWidth(value ?? '', 'label')
    return BESIDE_LINE + texts + icons * ICON + buttons.length * BUTTON
  }
  const width = Math.max(
    BESIDE_TITLE + textWidth(head.title, 'title'),
    BESIDE_TITLE + textWidth(head.group, 'label') + head.tools.length * BUTTON,
    ...head.settings.map(lineWidth),
  )
  return { ...head, width }
}

/** Capitalizes a name, since clusters write those of blocks and groups in small letters. */
export const capitalized = (name: string): string => name.charAt(0).toUpperCase() + name.slice(1)
const spaced = (name: string) => name.replaceAll('_', ' ')

/** The group and title in a block's head, of a name without end only its begin. */
export function headTitles(context: SettingContext): Pick<HeadShape, 'group' | 'title'> {
  const { group, title } = titlesOf(context)
  return { group: capitalized(excerpt(group)), title: capitalized(excerpt(title)) }
}

/** Letters of a note that are read at most: no head has room for more. */
const READ = 60

/**
 * The name that is shown from afar: what a note says, a function's own, or the one that somebody gave the block, if
 * there is one.
 */
export function nameFromAfar({ block, definition }: SettingContext, title: string): string {
  if (isNamedFunction(block)) return excerpt(textOf(block.event)) || title
  const said = block.type.startsWith('comment_') && beginOf(textOf(block.value), READ).trim()
  // The label of a variable says which one it is.
  return said || (!definition.variable_selector && excerpt(textOf(block.label).trim())) || title
}

function titlesOf({ block, definition }: SettingContext): Pick<HeadShape, 'group' | 'title'> {
  const { type } = block
  if (isNamedFunction(block)) {
    const title = block.is_public ? 'public' : 'private'
    return { group: type.startsWith('state') ? 'state function' : 'function', title }
  }
  const group = definition.group ?? ''
  if (type === 'group') return { group, title: textOf(block.name) }
  if (type === 'storage_event' && block.event) return { group, title: spaced(block.event) }
  if (type === 'comment_chat') return { group, title: '\u00a0' }
  return { group, title: definition.text || spaced(type) }
}
