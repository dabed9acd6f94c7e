import { Logger } from '#core/events/logger'
import { messageOf } from '#libs/values'
import { shallowReactive } from 'vue'
import type { SearchConfig } from '../../search/query'
import { quoteSearchValue } from '../../search/quote'
import { suggestSearch, type SearchSuggestion, type SearchSuggestions } from '../../search/suggest'

const FETCH_AFTER_MS = 200
const MOST = 8

const log = new Logger('Advanced Table')

/** The list under the search box: how the word at the caret may go on. */
export function createCompletions({ schema }: { schema(): SearchConfig }) {
  let timer: ReturnType<typeof setTimeout> | undefined
  /** The box as it was when the list was made. */
  let typed = ''

  const list = shallowReactive({
    suggestItems: [] as readonly SearchSuggestion[],
    /** The part of the text that a completion replaces. */
    suggestRange: { start: 0, end: 0 },
    showAutocomplete: false,
    valueSuggestSeq: 0,

    suggest(text: string, caret: number): void {
      typed = text
      const found = suggestSearch(text, caret, schema())
      list.suggestRange = { start: found.tokenStart, end: found.tokenEnd }
      show(found.items)
      fetchValues(found)
    },

    /** The text with the completion in it, and where the caret belongs then. */
    apply({ insert }: SearchSuggestion): { text: string; caret: number } {
      const { start, end } = list.suggestRange
      return { text: typed.slice(0, start) + insert + typed.slice(end), caret: start + insert.length }
    },

    /** Closes the list, and drops the values that are still on their way. */
    close(): void {
      clearTimeout(timer)
      list.valueSuggestSeq++
      list.showAutocomplete = false
    },
  })

  function show(items: readonly SearchSuggestion[]): void {
    list.suggestItems = items
    list.showAutocomplete = items.length > 0
  }

  function fetchValues({ valueContext }: SearchSuggestions): void {
    clearTimeout(timer)
    const seq = ++list.valueSuggestSeq
    if (!valueContext?.fdef.suggestValues) return
    const { field, op, value, fdef } = valueContext
    timer = setTimeout(async () => {
      try {
        const values = await fdef.suggestValues!(value)
        if (seq !== list.valueSuggestSeq) return
        show(
          values.slice(0, MOST).map((found) => {
            const text = quoteSearchValue(String(found.value))
            return { insert: `${field}:${op}${text}`, label: found.label ?? text, hint: found.hint ?? '', final: true }
          }),
        )
      } catch (error) {
        log.warn('Value suggestions failed:', messageOf(error))
      }
    }, FETCH_AFTER_MS)
  }

  return list
}

export type Completions = ReturnType<typeof createCompletions>
