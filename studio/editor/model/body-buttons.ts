import { addInOutPin, addPin, removePin } from './pin-changes'
import type { ActionRecord, ActionTypeDefinition } from './records'
import type { IconName, Tap } from './setting-lines'

interface Context {
  readonly block: ActionRecord
  readonly definition: ActionTypeDefinition
}

/** A button that changes which pins a block has. */
export interface BodyButton {
  readonly icon: IconName
  /** The text beside the icon. A button without it is only as wide as the icon. */
  readonly text?: string
  /** In words, also for whoever doesn't see the icon. */
  readonly title: string
  readonly tap: Tap
}

interface ButtonRow {
  readonly icon: 'plus' | 'minus'
  readonly text: string
  readonly title: string
  readonly tap: Tap
  shown(context: Context): unknown
}

const hasExtraPins = ({ block }: Context) => (block.extended_pins ?? 0) > 0
const isFilled = ({ block }: Context) => block.type === 'array_object_with_fields'
const isPage = ({ block }: Context) => block.type === 'state_render_page'
const isGrid = ({ block }: Context) => block.type === 'component_bootstrap_grid_row_with_columns'
const contentOf = ({ block }: Context) => block.content_pins ?? []
/** Whether a component can show more contents. Some have a fixed number of them. */
const hasContent = (context: Context) =>
  /^component_(?!custom_)/.test(context.block.type) &&
  !isGrid(context) &&
  contentOf(context).length > 0 &&
  context.definition.inpin_type_selector !== false

const button =
  (icon: ButtonRow['icon'], verb: string) =>
  (text: string, tap: Tap, shown: ButtonRow['shown']): ButtonRow => ({
    icon,
    text,
    title: `${verb} ${text}`,
    tap,
    shown,
  })
const plus = button('plus', 'Add')
const minus = button('minus', 'Remove')

const UNDER_IN_PINS: readonly ButtonRow[] = [
  plus('else if', { change: addPin }, ({ definition }) => definition.add_elseif_pins),
  plus(
    'case',
    { popup: 'pinAddSwitch' },
    ({ block, definition }) => block.type === 'uicomponent_switch' || definition.add_switch_pins,
  ),
  plus(
    'expression',
    { popup: 'pinAddSwitch' },
    ({ block, definition }) => block.type === 'switch' && !definition.add_switch_pins,
  ),
  plus('content', { popup: 'uicomponentsAddContentPin' }, hasContent),
  minus(
    'content',
    { popup: 'uicomponentsRemoveContentPin' },
    (context) => hasContent(context) && contentOf(context).some(({ extended_pins = 0 }) => extended_pins > 0),
  ),
  plus('column', { popup: 'uicomponentsAddDuplicateContent' }, isGrid),
  minus(
    'column',
    { popup: 'uicomponentsRemoveDuplicateContent' },
    (context) => isGrid(context) && contentOf(context).some(({ duplicate_count = 0 }) => duplicate_count > 0),
  ),
  plus('style', { popup: 'uicomponentsStyles' }, ({ block }) => block.type === 'uistyle_custom'),
  plus(
    'expression',
    { change: addInOutPin },
    ({ block, definition }) => block.type === 'elseif' && !definition.add_elseif_pins,
  ),
  plus('pin', { change: addPin }, isFilled),
  minus('pin', { change: removePin }, (context) => isFilled(context) && hasExtraPins(context)),
  plus('pin', { popup: 'pinAdd' }, ({ definition }) => definition.add_custom_out_pins || definition.add_custom_in_pins),
]

const AT_THE_END: readonly ButtonRow[] = [
  plus('body', { change: addPin }, (context) => context.definition.create_more_pins && isPage(context)),
  plus('pin', { change: addPin }, (context) => context.definition.create_more_pins && !isPage(context)),
  minus('pin', { change: removePin }, (context) => context.definition.create_more_pins && hasExtraPins(context)),
]

const shownOf = (rows: readonly ButtonRow[], context: Context): readonly BodyButton[] =>
  rows.filter(({ shown }) => shown(context))

export const bodyButtons = (context: Context) => ({
  inButtons: shownOf(UNDER_IN_PINS, context),
  lastButtons: shownOf(AT_THE_END, context),
})
