import MiniSearch from 'minisearch'

/** The fields that records have, with their types. Where not all of them are known, none counts as a mistake. */
export interface Known {
  types: ReadonlyMap<string, string>
  areAll: boolean
}

const EXACT = /\.keyword$/

function nearest(field: string, names: Iterable<string>): string | null {
  const index = new MiniSearch<{ name: string }>({ idField: 'name', fields: ['name'] })
  index.addAll([...names].map((name) => ({ name })))
  return (index.search(field, { prefix: true, fuzzy: 0.4 })[0]?.id as string | undefined) ?? null
}

/** The fields of one question, as the cluster calls them. Keeps those that no record has. */
export function createFields({ types, areAll }: Known) {
  const unknown = new Map<string, { field: string; problem: 'unknown field'; suggestion: string | null }>()

  function plain(field: string): string {
    const name = field.replace(EXACT, '')
    const isKnown = !areAll || types.has(name) || [...types.keys()].some((one) => one.startsWith(`${name}.`))
    if (!isKnown) unknown.set(name, { field, problem: 'unknown field', suggestion: nearest(name, types.keys()) })
    return field
  }
  return {
    plain,
    /** For comparing and grouping: texts by their whole value, not by their words. */
    exact(field: string, type = 'unknown'): string {
      const name = plain(field).replace(EXACT, '')
      return (types.get(name) ?? type) === 'text' ? `${name}.keyword` : field
    },
    warnings: () => [...unknown.values()],
  }
}

export type QuestionFields = ReturnType<typeof createFields>
