import { beginOf } from '#libs/letters'
import { textOf } from '#libs/values'
import { scrubHidden } from '../gate/hidden-text'

// The texts of a chart: what the cluster said, as one plain line, and the model's own words, which carry no figure.

export const LABEL_CHARS = 80
export const CELL_CHARS = 200

/** Ends a call with one sentence for the model. */
export function refuse(sentence: string): never {
  throw new Error(sentence)
}

// oxlint-disable-next-line no-control-regex
const BLANKS = /[\s\u0000-\u001f\u007f]+/g
const oneLine = (text: string): string => scrubHidden(text).text.replace(BLANKS, ' ').trim()

/** A value as one line of at most so many characters. */
export function plain(value: unknown, most: number): string {
  const text = textOf(value)
  // A text may be millions long, and its begin is nearly always enough.
  const begin = oneLine(text.slice(0, most * 8))
  const line = begin.length > most || text.length <= most * 8 ? begin : oneLine(text)
  return line.length > most ? `${beginOf(line, most - 1).trimEnd()}…` : line
}

/** Whole names of months: in "24 declined payments" the number is a quantity. */
const MONTHS =
  'jan(uar[iy]?)?|feb(ruar[iy]?)?|mar(ch)?|apr(il)?|may|jun[ei]?|jul[iy]?|aug(ust(us)?)?|sept?(ember)?|oct(ober)?|nov(ember)?|dec(ember)?'
const MONTH = String.raw`(${MONTHS})\b\.?`
/** Numbers that name a time and no quantity, in the order in which they are taken out. */
const MOMENTS = [
  /\b\d{4}-\d{2}(-\d{2})?\b/gi,
  new RegExp(String.raw`\b\d{1,2}(st|nd|rd|th)? ${MONTH}`, 'gi'),
  new RegExp(String.raw`\b${MONTH} \d{1,2}(st|nd|rd|th)?\b`, 'gi'),
  /\b(19|20)\d{2}\b/g,
  /\bQ[1-4]\b/gi,
  /\b(week|wk|w) ?\d{1,2}\b/gi,
  /\b([01]?\d|2[0-3]):[0-5]\d\b/g,
  /\b(last|past|previous|next|first) \d{1,3} (minute|hour|day|week|month|quarter|year)s?\b/gi,
]
/** Of any script, and also circled ones, which no normal form makes a digit. */
const QUANTITY = /\p{N}[\p{N}.,]*/u

export const quotedText = (text: string, most: number): string => `"${plain(text.replaceAll('"', "'"), most)}"`

/** A name that a model asked for. Whole sentences stand in quotes, or they would read as the studio's own words. */
export const nameWords = (name: unknown, most: number): string =>
  /^[\p{L}\p{N}_.@-]*$/u.test(textOf(name)) ? plain(name, most) : quotedText(textOf(name), most)

/** The model's own words for a title or a label. */
export function modelText(value: unknown, name: string, most: number): string {
  const text = typeof value === 'string' ? plain(value.normalize('NFKC'), most) : ''
  if (text === '') refuse(`\`${name}\` is a short line of text.`)
  const rest = MOMENTS.reduce((left, moment) => left.replace(moment, ' '), text)
  const quantity = QUANTITY.exec(rest)
  if (quantity)
    refuse(
      `\`${name}\` carries a number ("${quantity[0]}"). A number on screen comes from the result: leave it out of the words, or show it with a number or kpis form.`,
    )
  return text
}

/** The name of a category, or the text of a cell. */
export function labelOf(value: unknown, most = LABEL_CHARS): string {
  if (value === undefined || value === null || value === '') return '(none)'
  if (typeof value === 'string') return plain(value, most)
  return typeof value === 'object' ? plain(JSON.stringify(value), most) : String(value)
}

/** What a revision's field held: a text stands in its quotes. */
export const shownValue = (value: unknown): string => plain(JSON.stringify(value), CELL_CHARS)

const figures = new Intl.NumberFormat('en-US')
export const countWords = (count: number): string => figures.format(count)

/** "1 flow", "1,200 flows". */
export const counted = (count: number, one: string, many: string): string =>
  `${countWords(count)} ${count === 1 ? one : many}`
