import { textOf } from '#libs/values'
import { computed, shallowReactive } from 'vue'
import { guidOf, type Row } from '../../format/row'
import { describeSearchToken } from '../../search/describe'
import { findField, type SearchConfig } from '../../search/query'
import { closedText, quoteSearchValue } from '../../search/quote'
import { tokenizeSearch } from '../../search/tokenize'

export interface Chip {
  type: 'field' | 'free'
  /** The name of the field, and the condition on it. */
  label: string
  text: string
}

/** The operator's search: the text in the box, and the finished filters that became chips. */
export function createSearchBox(options: { schema(): SearchConfig; search(): void }) {
  const { schema, search } = options

  const box = shallowReactive({
    search_value: '',
    /** The source texts of the chips, one filter each. */
    search_tokens: [] as readonly string[],
    checkboxTags: [] as readonly Row[],

    /** The whole search without its tags, as it is sent, saved and put into the address. */
    text: (): string => [...box.search_tokens, box.search_value].join(' ').trim(),
    chips: (): readonly Chip[] => chips.value,

    /** Makes chips of the finished filters in the box. */
    commit(): void {
      const tokens = [...box.search_tokens]
      const left: string[] = []
      for (const token of tokenizeSearch(box.search_value, schema())) {
        const isFinished = token.op === '+' || token.op === '-' || token.value !== ''
        const text = closedText(token)
        if (!isFinished || !findField(schema(), token.field)) left.push(token.text)
        else if (!tokens.includes(text)) tokens.push(text)
      }
      box.search_tokens = tokens
      box.search_value = left.join(' ')
    },

    addSearchToken(field: string, value: unknown): void {
      const text = textOf(value)
      const token = `${field}:${quoteSearchValue(text)}`
      if (!text || box.search_tokens.includes(token)) return
      box.search_tokens = [...box.search_tokens, token]
      search()
    },

    removeSearchToken(index: number): void {
      box.search_tokens = box.search_tokens.toSpliced(index, 1)
      search()
    },

    selectblueprintTag(tag: Row): void {
      const guid = guidOf(tag)
      if (!guid) return
      if (box.checkboxTags.some((one) => guidOf(one) === guid)) return box.deselectBlueprintTag(tag)
      box.checkboxTags = [...box.checkboxTags, tag]
      search()
    },

    deselectBlueprintTag(tag: Row): void {
      box.checkboxTags = box.checkboxTags.filter((one) => guidOf(one) !== guidOf(tag))
      search()
    },
  })

  const chips = computed(() => box.search_tokens.map((source) => chipOf(source, schema())))
  return box
}

export function chipOf(source: string, schema: SearchConfig): Chip {
  const token = tokenizeSearch(source, schema)[0]!
  const { type, text } = describeSearchToken(token, schema)
  const label = type === 'field' ? findField(schema, token.field)?.label || (token.field ?? '') : ''
  return { type, label, text: text.slice(label.length).trim() }
}

export type SearchBox = ReturnType<typeof createSearchBox>
