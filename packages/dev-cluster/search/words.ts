import type { TextTest } from './fields'

// Words are runs of letters, digits and "_"; "*" stands for any run of characters.

const LETTER = '[\\p{L}\\p{N}_]'
const WORDS = new RegExp(`${LETTER}+`, 'gu')
const WORDS_WITH_STARS = /[\p{L}\p{N}_*]+/gu

export function wordsOf(text: string): string[] {
  return text.toLowerCase().match(WORDS) ?? []
}

/** The words of a search term; a "*" by itself asks for nothing. */
export function askedWordsOf(term: string): string[] {
  return (term.match(WORDS_WITH_STARS) ?? []).filter((word) => /[^*]/.test(word))
}

/** Texts in which these words stand in a row, whatever lies between them. */
export function holdsInRow(words: readonly string[]): TextTest {
  const row = words.map((word) => wildcardSource(word, `${LETTER}*`)).join(`[^\\p{L}\\p{N}_]+`)
  const first = words[0]?.startsWith('*') ? '' : `(?<!${LETTER})`
  const last = words.at(-1)?.endsWith('*') ? '' : `(?!${LETTER})`
  return tester(first + row + last, true)
}

/** Texts that fit a pattern of "*" and, where `single` is set, "?" from end to end. */
export function fitsWhole(pattern: string, ignoreCase: boolean, single = true): TextTest {
  const first = pattern.startsWith('*') ? '' : '^'
  const last = pattern.endsWith('*') ? '' : '$'
  return tester(first + wildcardSource(pattern, '[^]*', single ? '[^]' : '\\?') + last, ignoreCase)
}

/** Texts with a word that fits the pattern. */
export function fitsWord(pattern: string): TextTest {
  const first = pattern.startsWith('*') ? '' : `(?<!${LETTER})`
  const last = pattern.endsWith('*') ? '' : `(?!${LETTER})`
  return tester(first + wildcardSource(pattern, `${LETTER}*`, LETTER) + last, true)
}

/** Whether two words differ by so many letters at most: wrong, missing or added ones. */
export function isNear(a: string, b: string, most: number): boolean {
  if (Math.abs(a.length - b.length) > most) return false
  let row = Array.from({ length: b.length + 1 }, (_, index) => index)
  for (let i = 1; i <= a.length; i++) {
    const next = [i]
    for (let j = 1; j <= b.length; j++) {
      const changed = (row[j - 1] as number) + (a[i - 1] === b[j - 1] ? 0 : 1)
      next.push(Math.min(changed, (row[j] as number) + 1, (next[j - 1] as number) + 1))
    }
    row = next
  }
  return (row[b.length] as number) <= most
}

// Stars at the ends are left out: they would only make the expression run over the rest of the text.
function wildcardSource(pattern: string, any: string, single = '\\?'): string {
  const inner = pattern.replace(/^\*+|\*+$/g, '')
  return inner.replace(/\*+|[\\^$.?+()[\]{}|/]/g, (found) => {
    if (found.startsWith('*')) return any
    return found === '?' ? single : `\\${found}`
  })
}

function tester(source: string, ignoreCase: boolean): TextTest {
  const expression = new RegExp(source, ignoreCase ? 'iu' : 'u')
  return (text) => expression.test(text)
}
