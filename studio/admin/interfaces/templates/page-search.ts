const FIELDS = ['event', 'l10n.url']

/** The search for pages that are built in the browser, by name or address, without those that were chosen. */
export function pageSearch(text: string, chosen: readonly string[]): object {
  const query = text.toLowerCase()
  return {
    limit: 50,
    bool: {
      minimum_should_match: 1,
      must: [{ terms: { 'type.keyword': ['state_page'] } }, { exists: { field: 'event' } }],
      must_not: [{ terms: { '_meta.guid.keyword': chosen.length ? chosen : ['NONESELECTED'] } }],
      should: [query, `${query}*`].map((text) => ({ simple_query_string: { query: text, fields: FIELDS } })),
    },
  }
}
