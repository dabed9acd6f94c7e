// An emoji, or a letter with its accent, can take several characters of a text.
const letters = new Intl.Segmenter()

/** As much of the text as `most` characters hold, without a part of a letter at its end. */
export const beginOf = (text: string, most: number): string =>
  text.slice(0, letters.segment(text).containing(most)?.index)

export const firstLetters = (text: string, count = 1): string =>
  Array.from(letters.segment(text), ({ segment }) => segment)
    .slice(0, count)
    .join('')

/** Of somebody's first two names, or the first two letters of the only one. */
export const initialsFrom = ([first = '', second]: readonly string[]): string =>
  (second ? firstLetters(first) + firstLetters(second) : firstLetters(first, 2)).toUpperCase()

/** As texts are compared in a search: "cafe" finds "Café", however its accent is stored. */
export const folded = (text: string): string =>
  text
    .normalize('NFKD')
    .replace(/[\u0300-\u036f]/g, '')
    .toLowerCase()
