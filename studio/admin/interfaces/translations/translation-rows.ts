import { numberOf, valueAt, type Row } from '#components/format/row'

/** One row for each key: its first text, with all of them in `translations`. */
export function groupByKey(rows: readonly Row[]): Row[] {
  const groups = new Map<unknown, Row[]>()
  for (const row of rows) {
    const group = groups.get(row.key)
    if (group) group.push(row)
    else groups.set(row.key, [row])
  }
  return [...groups.values()].map((translations) => {
    const first = translations[0]!
    const updated = Math.max(...translations.map((row) => numberOf(valueAt(row, '_meta.updated'))))
    return { ...first, _meta: { ...(first._meta as Row), updated }, count: translations.length, translations }
  })
}
