import { totalTime, type Severity, type TimedBlock } from './severity'

/** The settings of the panel, which are kept while it is closed. */
export interface PanelOrder {
  filter: string
  sort: 'time' | 'name'
  isRising: boolean
}

interface Named {
  typeOf(guid: string): string
  severityOf(guid: string): Severity
}

const percentOf = (part: number, whole: number): number => (whole > 0 ? (100 * part) / whole : 0)

/** The blocks that match the filter: as a list, and as parts of one bar. */
export function performanceRows(times: readonly TimedBlock[], order: PanelOrder, { typeOf, severityOf }: Named) {
  const wanted = order.filter.toLowerCase()
  const slowest = times[0]?.time ?? 0
  const found = times
    .map(({ guid, time }) => ({ guid, time, type: typeOf(guid) }))
    .filter(({ guid, type }) => guid.toLowerCase().includes(wanted) || type.toLowerCase().includes(wanted))
    .map((row) => ({ ...row, severity: severityOf(row.guid), share: Math.min(100, percentOf(row.time, slowest)) }))
  const sum = totalTime(found)

  const segments = (sum > 0 ? found : []).map(({ guid, time, type, severity }) => {
    const width = percentOf(time, sum)
    const short = guid.slice(0, 6)
    const label = width > 5 ? `${type} (${short}) ` : width > 2.5 ? short : ''
    return { guid, width, severity, label, title: `${type} (${short}): ${time}ms (${width.toFixed(1)}%)` }
  })
  const byName = (a: (typeof found)[number], b: (typeof found)[number]) =>
    a.type.toLowerCase().localeCompare(b.type.toLowerCase())
  const rising = order.sort === 'name' ? found.toSorted(byName) : found.toReversed()
  return { segments, rows: order.isRising ? rising : rising.toReversed() }
}
