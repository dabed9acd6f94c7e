// An emoji, or a letter with its accent, can take several characters of a text.
let segmenter: Intl.Segmenter | undefined
/** The letters of a text. The first call takes the browser tens of milliseconds. */
const lettersOf = (text: string): Intl.Segments => (segmenter ??= new Intl.Segmenter()).segment(text)

/** Whether each character is a letter of its own, as in most texts. */
const isPlain = (text: string): boolean => /^[ -\u02ff\u2010-\u2027]*$/.test(text)

/** As much of the text as `most` characters hold, without a part of a letter at its end. */
export const beginOf = (text: string, most: number): string =>
  text.slice(
    0,
    // Of a text of millions only the begin is looked at, with the character after it in full.
    isPlain(text.slice(0, most + 1)) ? most : lettersOf(text.slice(0, most + 2)).containing(most)?.index,
  )

/** The text as one line; of anything else an empty one. */
export const asLine = (value: unknown): string =>
  // oxlint-disable-next-line no-control-regex
  typeof value === 'string' ? value.replace(/[\u0000-\u001f\u007f\s]+/g, ' ').trim() : ''

export const firstLetters = (text: string, count = 1): string =>
  isPlain(text.slice(0, count + 1))
    ? text.slice(0, count)
    : Array.from(lettersOf(text), ({ segment }) => segment)
        .slice(0, count)
        .join('')

/** The initials of somebody's first two names, or the first two letters of the only one. */
export const initialsFrom = ([first = '', second]: readonly string[]): string =>
  (second ? firstLetters(first) + firstLetters(second) : firstLetters(first, 2)).toUpperCase()

/** Letters with no accent to take off that many type another way; the Greek s looks different at a word's end. */
const PLAIN: Readonly<Record<string, string>> = { ß: 'ss', ł: 'l', ø: 'o', đ: 'd', æ: 'ae', œ: 'oe', ı: 'i', ς: 'σ' }

/** The text as searches compare it: "cafe" finds "Café", however its accent is stored. */
export const folded = (text: string): string =>
  text
    .normalize('NFKD')
    .replace(/[\u0300-\u036f]/g, '')
    .toLowerCase()
    .replace(/[ßłøđæœıς]/g, (letter) => PLAIN[letter]!)
