// The cluster takes some records, and all lists, as a whole, and keeps no track of who has read them. So a save lays
// its changes over what is stored by now. It counts only once they are found there again: another save may have been on
// its way that knew nothing of them.

import { textOf } from '#libs/values'
import { listOf, type Row } from '../format/row'
import { readToReplace, type NewerValue } from './ask-to-replace'
import { layOver } from './lay-over'
import { Refused } from './refusal'

const OTHERS_MS = 250
const TRIES = 6
const NOT_KEPT = 'The cluster has not kept these changes as you typed them. Open the page again to see what is stored.'
const CROWDED = 'Others are saving the same at this moment. Your changes are still here: save them again.'

/** Gives others time to write who read the record before this save `began`. The time varies, against collisions. */
export function othersHaveWritten(began: number): Promise<void> {
  const others = (OTHERS_MS + performance.now() - began) * (1 + Math.random())
  return new Promise((resolve) => setTimeout(resolve, others))
}

export interface SaveBesideOthers<Stored> {
  read(): Promise<Stored>
  /** The newer values that the operator is asked about before this save. `seen` is the record of the last question. */
  newerIn(stored: Stored, seen?: Stored): readonly NewerValue[]
  /** Writes the changes over `stored`. */
  write(stored: Stored): Promise<unknown>
  /**
   * Are the changes gone again? `previous` is the record that they were written over. Left out if the cluster stores
   * all that is sent field by field, since no other save can undo that.
   */
  isUndone?(stored: Stored, previous: Stored): boolean
}

/**
 * Saves the record, and gives it as it is stored afterwards, with the changes of colleagues. Undefined when it isn't
 * read again, or can't be: the save counts all the same, and an operator who has given up a right may not see the
 * record any more.
 */
export async function saveBesideOthers<Stored>(record: SaveBesideOthers<Stored>): Promise<Stored | undefined> {
  const { read, newerIn, write, isUndone } = record
  let seen: Stored | undefined
  let last = ''
  for (let tries = 0; tries < TRIES; tries++) {
    const previous = await readToReplace(read, (stored, asked = seen) => newerIn(stored, (seen = asked)))
    const began = performance.now()
    await write(previous)
    if (!isUndone) return
    await othersHaveWritten(began)
    const stored = await read().catch(() => undefined)
    if (!stored || !isUndone(stored, previous)) return stored
    // The same record once more is nobody else's save: the cluster drops the changes. Only `_meta` is always new.
    const text = JSON.stringify(stored, (name, value: unknown) => (name === '_meta' ? undefined : value))
    if (text === last) throw new Refused(NOT_KEPT)
    last = text
  }
  throw new Refused(CROWDED)
}

/** Is any of the `sent` fields as before again? In a list each entry counts that was added or taken away. */
export function isAnyUndone(stored: Row, previous: Row, sent: Row): boolean {
  return Object.entries(sent).some(([name, value]) => {
    const fields = [stored[name], previous[name], value]
    if (!Array.isArray(value)) {
      const [now, was, is] = fields.map(textOf)
      return now === was && now !== is
    }
    const [now, was, is] = fields.map((list) => listOf(list).map((entry) => JSON.stringify(entry)))
    return layOver(now!, was!, is!).join() !== [...new Set(now)].join()
  })
}
