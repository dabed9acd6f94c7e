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

/** In a field of a block: the text, and the edit that it will be when the field is left. */
interface FieldText {
  readonly text: string
  readonly edit?: Changed
}

/** A field is as large as its text. */
const IS_SIZE = /^(?:width|height)$/
/** The places of fields whose text is an edit when they are left. */
const FIELD = 'field '

export const TEXT_IS_BACK = { text: 'Your text is back. It is not saved yet.', tone: 'blue', seconds: 3 } as const

const REASONS = {
  gone: 'What you were typing into is gone.',
  changed: 'What you were typing into has changed since.',
  unfinished: 'What you were typing was not finished.',
}

/** For a text that has no place to go to. */
export const offerText = (why: keyof typeof REASONS, text: string): Notice => ({
  text: `${REASONS[why]} Your text was: “${excerpt(text)}” Click here to copy it.`,
  tone: 'yellow',
  seconds: 30,
  click: () => void copyText(text),
})

/** What is typed into this blueprint and no edit yet: it outlives the page. */
export function createTypedTexts(options: TypedTextsOptions) {
  const { blocks, notify, state, canEdit, isOpen, updateActions, host, user } = options
  const page = () => `blueprint ${state.blueprint?._meta.guid}`
  const kept = createKeptTexts({ host, user, username: options.username(), page })
  /** Without a place on the screen until that has taken them. */
  const left = shallowReactive(new Map<string, unknown>())
  /** Of a page that is gone, until the blocks are there. */
  const found = new Map<string, unknown>()

  function keepTyped(place: string, read: () => unknown): void {
    left.delete(place)
    kept.keep(place, read)
  }

  function dropTyped(place: string): void {
    left.delete(place)
    kept.drop(place)
  }

  /** As if the field had been left. What somebody has changed or removed since stays, and the operator gets the text. */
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

    /** Whose place goes while its text stays, as a comment that isn't sent. */
    leaveTyped: (place: string, typed: unknown): void => void left.set(place, typed),

    /** On top of the edits before it. The first picture doesn't wait for this: few pages were left in mid-word. */
    async putBackTyped(): Promise<void> {
      for (const [place, typed] of await kept.takeOver()) found.set(place, typed)
      if (!isOpen() || !canEdit()) return
      for (const [place, typed] of found) {
        // Without a single block it isn't known what became of the one that a place names.
        if (!blocks.records.size && place.includes(' ')) continue
        found.delete(place)
        if (!place.startsWith(FIELD)) left.set(place, typed)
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
