import { html } from '#core/text/html'
import { textOf } from '#libs/values'
import { valueAt } from '../format/row'

export interface SearchQuery {
  limit: number
  bool: { minimum_should_match: 1; should: Record<string, unknown>[] }
}

/** Orders smaller values first, and missing ones last. */
function compare(a: unknown, b: unknown): number {
  if (a === b) return 0
  if (a === undefined || a === null) return 1
  if (b === undefined || b === null) return -1
  return a < b ? -1 : Number(a > b)
}

/** Functions that the pickers and lists share. */
export const SelectorUtils = {
  /** The entries whose field holds the preferred value (or one of them) first, each part in order. */
  sortByField<Entry>(
    list: readonly Entry[],
    field?: string,
    preferred?: unknown,
    scoreField: string | undefined = field,
  ): readonly Entry[] {
    if (!field) return list
    const isPreferred = (entry: Entry) => {
      const value = valueAt(entry, field)
      return Boolean(preferred) && (Array.isArray(preferred) ? preferred.includes(value) : value === preferred)
    }
    const score = (entry: Entry) => valueAt(entry, '_score') || valueAt(entry, scoreField!)
    const ordered = list.toSorted((a, b) => compare(score(a), score(b)))
    return [...ordered.filter(isPreferred), ...ordered.filter((entry) => !isPreferred(entry))]
  },

  /** Puts names first that are exactly what was typed, since Enter takes the first, then those in other capitals. */
  typedFirst<Entry>(list: readonly Entry[], field: string, typed: string): readonly Entry[] {
    const farness = (entry: Entry) => {
      const name = textOf(valueAt(entry, field))
      if (name === typed) return 0
      return name.toLowerCase() === typed.toLowerCase() ? 1 : 2
    }
    return typed ? list.toSorted((a, b) => farness(a) - farness(b)) : list
  },

  /** The text as a pattern that matches only itself. */
  escapeRegExp: (text: string): string => text.replace(/[.*+?^${}()|[\]\\]/g, '\\$&'),

  /** The text as markup in which every one of the words is marked. What the text says never becomes markup itself. */
  matcher(words: string | null | undefined, text: string | null | undefined): string | undefined {
    if (!text) return undefined
    const wanted = (words ?? '').split(' ').filter(Boolean).map(SelectorUtils.escapeRegExp)
    if (wanted.length === 0) return String(html`${text}`)
    // Split by a pattern in brackets: every second piece is a match.
    const pieces = text.split(new RegExp(`(${wanted.join('|')})`, 'gi'))
    return String(
      html`${pieces.map((piece, at) => (at % 2 ? html`<span class="blue-600 match">${piece}</span>` : piece))}`,
    )
  },

  /** The search that a picker sends: the exact value first, then all of its words, then words that go on. */
  returnSearchQuery({
    value,
    fields = ['_all'],
    limit,
  }: {
    value: string
    fields?: readonly string[]
    limit?: number
  }): SearchQuery {
    const words = { fields, default_operator: 'and' }
    return {
      limit: limit || 20,
      bool: {
        minimum_should_match: 1,
        should: [
          { term: { [`${fields[0]}.keyword`]: { value, boost: 5 } } },
          { simple_query_string: { query: value, ...words, boost: 2 } },
          { simple_query_string: { query: `${value}*`, analyze_wildcard: true, ...words, boost: 1 } },
        ],
      },
    }
  },
}
