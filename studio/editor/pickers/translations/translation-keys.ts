import { LANGUAGES, type TranslationEntry } from '#components/translation-texts'
import { Languages, Plus, Trash2 } from '@lucide/vue'
import { meta } from '../../model/read-block'
import { always, record, text as readText } from '../../model/readers'
import type { ActionRecord, PinDef } from '../../model/records'
import type { Pick } from '../choice/pick'

export interface TranslationKey {
  readonly key: string
  /** The texts by language. */
  readonly texts: Readonly<Record<string, string>>
}

const name = always(readText, '')
export const readEntry = record<TranslationEntry>({ _meta: meta, key: name, language: name, value: readText })

/** The texts grouped by key, in the order in which the keys were found. */
export function keysOf(rows: readonly TranslationEntry[]): TranslationKey[] {
  const keys = new Map<string, Record<string, string>>()
  for (const row of rows) {
    const { key, language, value = '' } = readEntry(row)!
    if (key && language) keys.set(key, { ...keys.get(key), [language]: value })
  }
  return [...keys].map(([key, texts]) => ({ key, texts }))
}

export const languagesOf = (keys: readonly TranslationKey[]): string[] => [
  ...new Set([...LANGUAGES, ...keys.flatMap(({ texts }) => Object.keys(texts))]),
]

export function translationPicks(
  keys: readonly TranslationKey[],
  text: string,
  current: string,
  { use, remove }: { use(key: string): unknown; remove(key: string): unknown },
): Pick[] {
  const offer = (name: string, description: string, takesEnter: boolean): Pick => ({
    key: 'new',
    kind: 'offer',
    icon: Plus,
    name,
    text: description,
    takesEnter,
    verb: 'use',
    choose: () => use(name),
  })
  const isNew = text !== '' && !keys.some(({ key }) => key === text)
  const isBare = text === '' && current !== '' && keys.length > 0 && !keys.some(({ key }) => key === current)
  return [
    ...(isNew ? [offer(text, 'To use this translation key, just hit enter!', true)] : []),
    ...(isBare ? [offer(current, 'Current key has no translation. Tap to add.', false)] : []),
    ...keys.map(({ key, texts }): Pick => ({
      key: `key ${key}`,
      icon: Languages,
      name: key,
      text: `Used in ${Object.keys(texts).join(', ')}`,
      isChosen: key === current,
      takesEnter: key === text,
      choose: () => use(key),
      actions: [
        {
          icon: Trash2,
          label: 'Delete key',
          act: () => remove(key),
          question: { text: 'are you sure you want to permanently delete this field?', yes: 'yes, delete' },
        },
      ],
    })),
  ]
}

/** A placeholder in a text: "{{ value:total }}", or "{{ bp-value-total }}" in older ones. */
const PLACEHOLDER = /\{\{ (bp-)?(value|number)([:-])([\w:-]+) \}\}/g
const PIN = 'template-'

/** The pins of a block that shows these texts: one for each placeholder, then its other pins. */
export function templatePins({ custom_pins = [] }: ActionRecord, texts: readonly string[]): PinDef[] {
  const found = texts
    .flatMap((text) => [...text.matchAll(PLACEHOLDER)])
    .filter(([, old, , sign]) => (sign === '-') === Boolean(old))
    .map(([, , type, sign, name]): PinDef => ({
      id: PIN + type + sign + name,
      state: `template: ${name}`,
      type: type!,
    }))
  const pins = new Map(found.map((pin) => [pin.id, pin]))
  return [...pins.values(), ...custom_pins.filter(({ id }) => id && !id.startsWith(PIN))]
}
