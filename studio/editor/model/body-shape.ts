import type { TextWidth } from './block-shape'
import { bodyButtons, type BodyButton } from './body-buttons'
import { THREAD_WIDTH, threadHeight } from './comments'
import { shortLiteralText } from './literals'
import { getPinsAtAction, type PinContext, type VisiblePin } from './pins'
import type { ActionRecord, ActionTypeDefinition } from './records'
import { newestType } from './upgrades'
import { valueBox, type ValueBox } from './value-box'

/** The parts of a block below its head. */
export interface BodyShape {
  /** Large texts behind the pins that tell what the block does. */
  readonly signs: readonly string[]
  readonly in: readonly VisiblePin[]
  readonly out: readonly VisiblePin[]
  readonly valueBox: ValueBox | null
  /** Buttons in one row below the in-pins. */
  readonly inButtons: readonly BodyButton[]
  /** The texts of a list block. */
  readonly list: readonly unknown[]
  /** Buttons in one row below everything else. */
  readonly lastButtons: readonly BodyButton[]
  readonly isUpgradable: boolean
}

// The measures of the style sheet's `.pins`: change them there and here together.
export const PIN_HEIGHT = 33
const PADDING = 15.5 + 10
/** Space beside the text of a pin: from the block's edge to the text, and behind it. */
const BESIDE_LABEL = 48
const BOX_EDGE = 12
const BOX_GAP = 6
/** Width of a button without its text. */
const BUTTON = 36
const SWITCH_WIDTH = 300
export const UPGRADE = 'Upgrade to newest version'
const LIST_ROW = 28
/** Width of a warning, with the space before it. */
const WARNING = 22
const LIST_HEIGHT = 238

export function bodyShape(context: PinContext, textWidth: TextWidth): BodyShape & { width: number; height: number } {
  const { block, definition } = context
  const ins = getPinsAtAction('in', context)
  const outs = getPinsAtAction('out', context)
  const body = {
    signs: signsOf(definition),
    in: ins,
    out: outs,
    valueBox: valueBox(block, definition, { in: ins.length, out: outs.length }),
    list: listOf(block),
    ...bodyButtons(context),
    isUpgradable: newestType(block, definition) !== null,
  }
  if (block.type === 'comment_chat') return { ...body, width: THREAD_WIDTH, height: threadHeight(block, textWidth) }
  const least = block.type === 'switch' ? SWITCH_WIDTH : 0
  return { ...body, width: Math.max(least, widthOf(body, textWidth)), height: heightOf(body) }
}

/** Whether the block can't work without a wire on this pin. A warning stands beside it until there is one. */
export const mustConnect = ({ type, optional }: VisiblePin): boolean => type.endsWith('connection') && !optional

const signsOf = ({ text, bg, bg_text }: ActionTypeDefinition): string[] =>
  text ? [bg === true && text, bg_text].filter((sign) => typeof sign === 'string' && sign !== '').map(String) : []

const listOf = ({ fields, type }: ActionRecord): readonly unknown[] =>
  Array.isArray(fields) && type !== 'fieldvalidation_filetype' ? fields : []

function widthOf(body: BodyShape, textWidth: TextWidth): number {
  const { in: ins, out: outs, valueBox: box, inButtons, lastButtons, isUpgradable } = body
  const labelWidth = (pin: VisiblePin) => {
    const { label, lead, strong } = pinText(pin)
    const warning = pin.deprecated || (mustConnect(pin) && ins.includes(pin)) ? WARNING : 0
    const incoming = textWidth(lead, 'label') + textWidth(strong, 'title') * (13 / 15) + (label && strong ? 4 : 0)
    const literal = pin.inline ? 18 + textWidth(shortLiteralText(pin.inline.value), 'code') : 0
    return textWidth(label, 'label') + incoming + literal + warning
  }
  const widest = (pins: readonly VisiblePin[]) => pins.reduce((width, pin) => Math.max(width, labelWidth(pin)), 2)
  // Beside a value box the other pins have no labels: the box stands in their place.
  const pins = box && box.at !== 'below' ? 0 : widest(ins) + widest(outs) + 2 * BESIDE_LABEL
  const beside = box && box.at !== 'below' ? BOX_EDGE + box.width + BESIDE_LABEL - 8 : 0
  const below = box?.at === 'below' ? box.width + 2 * BOX_EDGE : 0
  const rowWidth = (buttons: readonly Pick<BodyButton, 'text'>[]) =>
    buttons.reduce((width, { text = '' }) => width + BUTTON + textWidth(text, 'label'), BUTTON)
  const buttons = Math.max(inButtons.length && rowWidth(inButtons) + widest(outs) + BESIDE_LABEL, rowWidth(lastButtons))
  return Math.max(pins, beside, below, buttons, isUpgradable ? rowWidth([{ text: UPGRADE }]) : 0)
}

function heightOf(body: BodyShape): number {
  const { in: ins, out: outs, valueBox: box, inButtons, list, lastButtons, isUpgradable } = body
  const rows = Math.max(ins.length + Math.min(inButtons.length, 1), outs.length)
  const boxHeight = box ? box.height + BOX_GAP : 0
  const columns = box?.at === 'below' ? rows * PIN_HEIGHT + boxHeight : Math.max(rows * PIN_HEIGHT, boxHeight)
  const listHeight = Math.min(LIST_HEIGHT, list.length * LIST_ROW)
  return PADDING + columns + listHeight + PIN_HEIGHT * (Math.min(lastButtons.length, 1) + Number(isUpgradable))
}

/** The text beside a pin: its name, and in bold what its wire brings. */
export interface PinText {
  readonly label: string
  readonly lead: string
  readonly strong: string
}

export function pinText({ label, incoming, type, take_over_incoming_state }: VisiblePin): PinText {
  // This kind of pin takes the name of its source.
  if (incoming && type === 'value' && take_over_incoming_state) return { label: '', lead: '', strong: incoming }
  const [, lead = '', strong = ''] = /^(setting |field )?(.*)$/s.exec(incoming) ?? []
  return { label, lead, strong }
}
