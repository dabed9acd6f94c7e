import { ClusterRest } from '#core/cluster/cluster-rest'
import { maskSecret } from '#core/text/secrets'
import { scopedStorageKey } from '#core/window/scoped-storage'
import { isObject } from '#libs/values'
import type { Foundation } from '../../ground/foundation'
import { diffFields, type FieldChange } from '../journal/fields'
import type { Edit } from '../journal/journal'
import { settingsOf } from '../../model/component-blocks'
import type { Authors } from './authors'
import { firstText } from './colleague-news'
import type { Own } from './glossary'
import { fieldOf, OF_PLACE, setValues } from './join-edits'
import { shortForm } from './told-edits'

export type OwnTextsOptions = Pick<Foundation, 'state' | 'username'> & { authors: Pick<Authors, 'hasSet'> }

/** A text that the operator has set a moment ago. */
export interface OwnText {
  readonly guid: string
  /** As `valuesOf` knows it. */
  readonly name: string
  readonly text: string
  readonly short: number
  /** What it has replaced itself. */
  readonly before: number
  /** The whole field, which may hold more than this text. */
  readonly field: number
  readonly at: number
}

/** So long a text may be replaced by somebody who hasn't seen it. */
const UNSEEN_MS = 60_000

const placeOf = ({ guid, name }: Pick<OwnText, 'guid' | 'name'>): string => `${guid} ${name}`

/** Remembers which texts the operator has set a moment ago, for the next page too. */
export function createOwnTexts({ state, username, authors }: OwnTextsOptions) {
  const texts = new Map<string, OwnText>()
  /** Those with which the last page has ended. */
  let left: readonly OwnText[] | undefined
  const [host, user] = [ClusterRest.customHost, username()]
  const key = () => scopedStorageKey(host, `bp_texts_${user}_${state.blueprint?._meta.guid}`)

  function recall(): OwnText[] {
    try {
      const stored: unknown = JSON.parse(localStorage.getItem(key()) ?? '[]')
      return Array.isArray(stored) ? stored.filter((one) => isObject(one) && typeof one.at === 'number') : []
    } catch {
      return []
    }
  }

  function remember(): void {
    left ??= recall()
    try {
      localStorage.setItem(key(), JSON.stringify([...texts.values()]))
    } catch {
      // Without room on this device the next page doesn't know them.
    }
  }

  /** To undo, and to put back after a crash, may also give a colleague's text back. */
  function isOwn(guid: string, change: FieldChange): boolean {
    const place = placeOf({ guid, name: change.key })
    const wasLeft = left?.find((one) => placeOf(one) === place)?.short === shortForm(change.newValue)
    return wasLeft || authors.hasSet(guid, change)
  }

  function noteText(after: Own, change: FieldChange, isNew: boolean): void {
    const { key: name, previousValue, newValue } = change
    const { guid } = after._meta
    const place = placeOf({ guid, name })
    texts.delete(place)
    const text = firstText([maskSecret(name, newValue)])
    if (!text || !(isNew || isOwn(guid, change))) return
    texts.set(place, {
      guid,
      name,
      text,
      short: shortForm(newValue),
      before: shortForm(previousValue),
      field: shortForm(settingsOf(after)[fieldOf(name)]),
      at: Date.now(),
    })
  }

  return {
    all: (): readonly OwnText[] => [...texts.values()],

    /** Whether the operator hasn't set it anew since. */
    has: (text: OwnText): boolean => texts.get(placeOf(text)) === text,

    /** Whether the operator has set this value a moment ago, perhaps on an earlier page. */
    hasSet: (guid: string, { key, newValue }: FieldChange): boolean =>
      texts.get(placeOf({ guid, name: key }))?.short === shortForm(newValue),

    /** The operator edits blocks. The canvas doesn't show it yet. */
    noteEdit(changes: Edit['changes'], isNew: boolean): void {
      const { size } = texts
      let isChanged = false
      for (const { before, after } of changes) {
        if (diffFields(before, after).every(({ key }) => OF_PLACE.test(key))) continue
        for (const change of setValues(before, after)) {
          noteText(after, change, isNew)
          isChanged = true
        }
      }
      for (const [place, { at }] of texts) if (at < Date.now() - UNSEEN_MS) texts.delete(place)
      if (isChanged || texts.size !== size) remember()
    },

    forget(over: readonly OwnText[]): void {
      if (!over.length) return
      for (const text of over) if (texts.get(placeOf(text)) === text) texts.delete(placeOf(text))
      remember()
    },

    /** Answers, once, the texts with which the last page has ended and that weren't set anew since. */
    takeLeft(): readonly OwnText[] {
      const found = (left ?? recall()).filter((text) => !texts.has(placeOf(text)))
      left = []
      return found
    },
    /** Goes on with them here. */
    goOnWith(found: readonly OwnText[]): void {
      for (const text of found) if (!texts.has(placeOf(text))) texts.set(placeOf(text), text)
      remember()
    },
  }
}
