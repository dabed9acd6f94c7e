// The cluster takes some records, and all lists, whole, and keeps no track of who has read them. So a save lays its
// changes over what is stored by now, and counts only once they were found there again: another save may have been on its
// way, and known nothing of them.

import { textOf } from '#libs/values'
import { listOf, type Row } from '../format/row'
import { readToReplace, type NewerValue } from './ask-to-replace'
import { layOver } from './lay-over'
import { Refused } from './refusal'

const OTHERS_MS = 250
const TRIES = 6
const NOT_KEPT = 'The cluster has not kept these changes as you typed them. Open the page again to see what is stored.'
const CROWDED = 'Others are saving the same at this moment. Your changes are still here: save them again.'

/** Who has read the record before a save that `began` then has written it by the end, and not all wait equally long. */
export function othersHaveWritten(began: number): Promise<void> {
  const others = (OTHERS_MS + performance.now() - began) * (1 + Math.random())
  return new Promise((resolve) => setTimeout(resolve, others))
}

export interface SaveBesideOthers<Stored> {
  read(): Promise<Stored>
  /** What the operator is asked about before it is replaced; `seen` is what the last question was about. */
  newerIn(stored: Stored, seen?: Stored): readonly NewerValue[]
  /** Writes the changes over `stored`. */
  write(stored: Stored): Promise<unknown>
  /**
   * Whether they are gone again; `previous` is what they were written over. Left out where all that is sent is stored field
   * by field: no other save takes that along.
   */
  isUndone?(stored: Stored, previous: Stored): boolean
}

/**
 * Gives the record as it is stored afterwards, with what colleagues have changed. Nothing when it isn't read again, or
 * can't be: it is saved all the same, and who has given up a right may not see it any more.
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
    // The same once more is nobody else's save; but for `_meta`, which each save renews.
    const text = JSON.stringify(stored, (name, value: unknown) => (name === '_meta' ? undefined : value))
    if (text === last) throw new Refused(NOT_KEPT)
    last = text
  }
  throw new Refused(CROWDED)
}

/** Whether any of the fields that were `sent` is as before again; of a list, any entry that was added or taken away. */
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
