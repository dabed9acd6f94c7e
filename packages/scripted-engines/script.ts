import { ANSWERS } from './answers'

/** One line of a script: a word for what is done, and with what. */
export interface Step {
  does: string
  what: string
}

/**
 * The script that an operator's message holds, one step a line. Every engine understands
 *   say TEXT          answers with the text, in pieces
 *   call TOOL JSON    calls a tool; "$name" stands for what was last heard under that name
 *   hang              answers nothing more
 *   fail STATUS TEXT  the maker's server refuses, as with 401 or 429
 * A sentence of the panel's own stands for the script in `ANSWERS`.
 */
export const stepsIn = (text: string, words: readonly string[] = WORDS): Step[] =>
  text
    .split('\n')
    .flatMap((line) => ANSWERS.get(line) ?? line)
    .flatMap((line) => {
      const [does = '', what] = splitOnce(line)
      return words.includes(does) ? [{ does, what }] : []
    })

export const WORDS = ['say', 'call', 'hang', 'fail']

/** The scripts that a tool's answer holds, in whichever of its texts. An empty line parts two of them. */
export function scriptsIn(answer: string): string[] {
  const texts: string[] = []
  const take = (_: string, value: unknown) => (typeof value === 'string' && texts.push(value), value)
  try {
    JSON.parse(answer, take)
  } catch {
    texts.push(answer)
  }
  return texts.flatMap((text) => text.split('\n\n')).filter((script) => stepsIn(script, ['call']).length)
}

/**
 * What a model knows, each value under its name: from tools' answers, its own calls, and the studio's line about the open
 * blueprint. In a call of a script "$name" stands for the value that came last.
 */
export function createMemory() {
  const known = new Map<string, unknown>()
  function hear(text: string): void {
    const open = /^Open blueprint: (\w+)/m.exec(text)
    if (open) known.set('open', open[1])
    try {
      JSON.parse(text, (name, value) => {
        known.set(name, value)
        if (typeof value === 'string') hear(value)
        return value
      })
    } catch {
      // A sentence.
    }
  }
  return {
    hear,
    fillIn(call: string): string {
      const filled = call.replace(/"\$(\w+)"/g, (text, name: string) =>
        known.has(name) ? JSON.stringify(known.get(name)) : text,
      )
      hear(splitOnce(filled)[1])
      return filled
    },
  }
}

/** Splits a text at its first blank. */
export function splitOnce(text: string): [string, string] {
  const at = `${text} `.indexOf(' ')
  return [text.slice(0, at), text.slice(at + 1)]
}

/** The pieces in which a model writes a text: a few letters at a time. */
export const piecesOf = (text: string): string[] => text.match(/.{1,12}/gsu) ?? []
