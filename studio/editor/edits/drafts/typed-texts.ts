import { copyText } from '#components/copy-text'
import { excerpt } from '#components/format/texts'
import { createKeptTexts } from '#core/session/kept-texts'
import type { Notice } from '#core/notices/notify'
import { isObject } from '#libs/values'
import { shallowReactive } from 'vue'
import type { Foundation } from '../../ground/foundation'
import { diffFields, isSameValue } from '../journal/fields'
import { isOperation, reversed, takeBack, type Changed } from '../journal/take-back'
import { settingsOf } from '../../model/component-blocks'
import type { ActionRecord } from '../../model/records'
import type { Edits } from './edits'

export type TypedTextsOptions = Pick<Foundation, 'blocks' | 'canEdit' | 'notify' | 'state' | 'username'> &
  Pick<Edits, 'updateActions'> & { host: string; user: string; isOpen(): boolean }

/** What is typed into a field of a block, with the edit that it will be when the field is left. */
interface FieldText {
  readonly text: string
  readonly edit?: Changed
}

/** The size of a block follows from its text, and is no edit to compare. */
const IS_SIZE = /^(?:width|height)$/
/** Begins the names of places that are fields of blocks. */
const FIELD = 'field '

export const TEXT_IS_BACK = { text: 'Your text is back. It is not saved yet.', tone: 'blue', seconds: 3 } as const

const REASONS = {
  gone: 'What you were typing into is gone.',
  changed: 'What you were typing into has changed since.',
  unfinished: 'What you were typing was not finished.',
  ahead: 'There was no place for what you typed ahead.',
}

/** Tells the operator of a text that can't go back to its place, and offers to copy it. */
export const offerText = (why: keyof typeof REASONS, text: string): Notice => ({
  text: `${REASONS[why]} Your text was: “${excerpt(text)}” Click here to copy it.`,
  tone: 'yellow',
  seconds: 30,
  click: () => void copyText(text),
})

/** Keeps what is typed into this blueprint and isn't an edit yet, so that it outlives the page. */
export function createTypedTexts(options: TypedTextsOptions) {
  const { blocks, notify, state, canEdit, isOpen, updateActions, host, user } = options
  const page = () => `blueprint ${state.blueprint?._meta.guid}`
  const kept = createKeptTexts({ host, user, username: options.username(), page })
  /** Texts of an earlier page, by place, until their fields are open again and take them. */
  const before = shallowReactive(new Map<string, unknown>())
  /** All that an earlier page has kept, until the blocks are there. */
  const found = new Map<string, unknown>()

  function keepTyped(place: string, read: () => unknown): void {
    before.delete(place)
    kept.keep(place, read)
  }

  function dropTyped(place: string): void {
    before.delete(place)
    kept.drop(place)
  }

  /** Makes the edit, as if the field had been left. Where it can't be made, the operator is offered the text. */
  function putBackField({ text, edit }: FieldText): void {
    const block = edit && blocks.records.get(edit.actionGuid)
    if (!edit) return notify(offerText('unfinished', text))
    if (!block || block.is_removed) return notify(offerText('gone', text))
    updateActions(takeBack([reversed(edit)], blocks.records).blocks, { skipUndo: true })
    const now = settingsOf(blocks.records.get(edit.actionGuid)!)
    const isThere = edit.changes.every(({ key, newValue }) => IS_SIZE.test(key) || isSameValue(now[key], newValue))
    if (!isThere) notify(offerText('changed', text))
  }

  return {
    keepTyped,
    dropTyped,
    typedBefore: before as ReadonlyMap<string, unknown>,

    /** A field of a block is being typed into. */
    keepField(begun: ActionRecord, field: string, text: string, edited: () => ActionRecord | undefined): void {
      const { guid: actionGuid } = begun._meta
      keepTyped(`${FIELD}${actionGuid} ${field}`, (): FieldText => {
        const now = edited()
        return { text, edit: now && { actionGuid, changes: diffFields(begun, now) } }
      })
    },
    dropField: (guid: string, field: string): void => dropTyped(`${FIELD}${guid} ${field}`),

    /** For a place that closes while its text is still wanted, as a comment that isn't sent. */
    leaveTyped: (place: string, typed: unknown): void => void before.set(place, typed),

    /** Comes after the edits of the earlier page. The first picture doesn't wait for it: few pages end in mid-word. */
    async putBackTyped(): Promise<void> {
      for (const [place, typed] of await kept.takeOver()) found.set(place, typed)
      if (!isOpen() || !canEdit()) return
      for (const [place, typed] of found) {
        // A place with a space names a block. Without any blocks nobody can tell what became of that one.
        if (!blocks.records.size && place.includes(' ')) continue
        found.delete(place)
        if (!place.startsWith(FIELD)) before.set(place, typed)
        else {
          if (isFieldText(typed)) putBackField(typed)
          kept.drop(place)
        }
      }
    },

    areTextsKept: kept.isKept,
    closeTyped: kept.close,
  }
}

const isFieldText = (typed: unknown): typed is FieldText =>
  isObject(typed) && typeof typed.text === 'string' && (typed.edit === undefined || isOperation(typed.edit))

export type TypedTexts = ReturnType<typeof createTypedTexts>
