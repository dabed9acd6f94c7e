import { copyText } from '#components/copy-text'
import { excerpt } from '#components/format/texts'
import type { Notice } from '#core/notices/notify'
import { isObject } from '#libs/values'
import { shallowReactive } from 'vue'
import type { Foundation } from '../foundation'
import { diffFields, isSameValue } from '../journal/fields'
import { isOperation, reversed, takeBack, type Changed } from '../journal/take-back'
import { settingsOf } from '../model/component-blocks'
import type { ActionRecord } from '../model/records'
import type { Edits } from './edits'
import type { KeptEdits } from './kept-edits'

export type TypedTextsOptions = Pick<Foundation, 'blocks' | 'notify'> &
  Pick<Edits, 'updateActions'> & { kept: Pick<KeptEdits, 'keepTyped'> }

/** In a field of a block: the text, and the edit that it will be when the field is left. */
interface FieldText {
  readonly text: string
  readonly edit?: Changed
}

/** While somebody types, so often what they have typed is kept. */
const PAUSE_MS = 250
/** A field is as large as its text. */
const IS_SIZE = /^(?:width|height)$/
/** The places of fields whose text is an edit when they are left. */
const FIELD = 'field '

export const TEXT_IS_BACK = { text: 'Your text is back. It is not saved yet.', tone: 'blue', seconds: 3 } as const

/** For a text that has no place to go to. */
export const offerText = (why: string, text: string): Notice => ({
  text: `${why} Your text was: “${excerpt(text)}” Click here to copy it.`,
  tone: 'yellow',
  seconds: 30,
  click: () => void copyText(text),
})

/**
 * Keeps on this device what is typed and no edit yet, so that it outlives the page. Each text has a place, by which the
 * next page finds where it belongs.
 */
export function createTypedTexts({ blocks, notify, updateActions, kept }: TypedTextsOptions) {
  const waiting = new Map<string, () => unknown>()
  const stored = new Set<string>()
  /** Of a page that is gone, until their place has taken them. */
  const left = shallowReactive(new Map<string, unknown>())
  let timer: ReturnType<typeof setTimeout> | undefined

  function store(): void {
    timer = undefined
    for (const [place, read] of waiting) kept.keepTyped(place, read())
    waiting.clear()
  }

  /** `read` is called soon; undefined when there is nothing to keep. */
  function keepTyped(place: string, read: () => unknown): void {
    waiting.set(place, read)
    stored.add(place)
    left.delete(place)
    timer ??= setTimeout(store, PAUSE_MS)
  }

  function dropTyped(place: string): void {
    waiting.delete(place)
    left.delete(place)
    if (stored.delete(place)) kept.keepTyped(place)
  }

  /** As if the field had been left. What somebody has changed or removed since stays, and the operator gets the text. */
  function putBackField({ text, edit }: FieldText): void {
    const block = edit && blocks.records.get(edit.actionGuid)
    if (!edit) return notify(offerText('What you were typing was not finished.', text))
    if (!block || block.is_removed) return notify(offerText('What you were typing into is gone.', text))
    updateActions(takeBack([reversed(edit)], blocks.records).blocks, { skipUndo: true })
    const now = settingsOf(blocks.records.get(edit.actionGuid)!)
    const isThere = edit.changes.every(({ key, newValue }) => IS_SIZE.test(key) || isSameValue(now[key], newValue))
    if (!isThere) notify(offerText('What you were typing into has changed since.', text))
  }

  return {
    keepTyped,
    dropTyped,
    typedBefore: left as ReadonlyMap<string, unknown>,

    /** A field of a block is being typed into. */
    keepField(begun: ActionRecord, field: string, text: string, edited: () => ActionRecord | undefined): void {
      const { guid: actionGuid } = begun._meta
      keepTyped(`${FIELD}${actionGuid} ${field}`, (): FieldText => {
        const now = edited()
        return { text, edit: now && { actionGuid, changes: diffFields(begun, now) } }
      })
    },
    dropField: (guid: string, field: string): void => dropTyped(`${FIELD}${guid} ${field}`),

    putBackTyped(texts: ReadonlyMap<string, unknown>): void {
      for (const [place, typed] of texts) {
        if (!place.startsWith(FIELD)) {
          kept.keepTyped(place, typed)
          stored.add(place)
          left.set(place, typed)
        } else if (isFieldText(typed)) putBackField(typed)
      }
    },
  }
}

const isFieldText = (typed: unknown): typed is FieldText =>
  isObject(typed) && typeof typed.text === 'string' && (typed.edit === undefined || isOperation(typed.edit))

export type TypedTexts = ReturnType<typeof createTypedTexts>
