import type { Part } from './markup'

/** Ends with a sentence; where none ends, with a word; else after so many letters. */
const RUN = /[^]{2000,3000}?(?:[.!?]\s|[。！？])|[^]{3000,4000}?\s|[^]{4000}|[^]+$/gu

export interface Run {
  text: string
  parts: readonly Part[]
}

/**
 * A paragraph in runs that are laid out each by itself: while a very long one grows, only its last run is drawn again.
 * A run that has ended stays as it is.
 */
export function runsOf(parts: readonly Part[]): Run[] {
  const whole = parts.map(({ text }) => text).join('')
  const texts = whole.match(RUN) ?? []
  if (texts.length < 2) return [{ text: whole, parts }]
  const rest = parts.toReversed()
  return texts.map((text) => {
    const run: Part[] = []
    for (let left = text.length; left > 0; left -= run.at(-1)!.text.length) {
      const part = rest.pop()!
      if (part.text.length > left) rest.push({ ...part, text: part.text.slice(left) })
      run.push(part.text.length > left ? { ...part, text: part.text.slice(0, left) } : part)
    }
    return { text, parts: run }
  })
}
