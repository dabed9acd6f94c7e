// The IP ranges in which the cluster looks for devices, and the fields that each kind of device has.

export type DeviceKind = 'dobot' | 'zebra_printer'

interface Port {
  field: string
  label: string
  usual: number
}

export const KINDS: Readonly<Record<DeviceKind, { title: string; ports: readonly Port[] }>> = {
  dobot: {
    title: 'Dobot',
    ports: [
      { field: 'status_port', label: 'Status port', usual: 22000 },
      { field: 'communication_port', label: 'Communication port', usual: 29999 },
      { field: 'dobot_high_feedback_port', label: 'High feedback port', usual: 30004 },
      { field: 'dobot_low_feedback_port', label: 'Low feedback port', usual: 30005 },
    ],
  },
  zebra_printer: {
    title: 'Zebra printer',
    ports: [
      { field: 'status_port', label: 'Status port', usual: 80 },
      { field: 'zebra_port', label: 'Zebra port', usual: 9200 },
    ],
  },
}

interface TypedRange {
  ip_range?: string
  /** An emptied input holds no number. */
  ports: Record<string, number | ''>
}

/** The draft of a new range. Each kind has its own range, so that a look at the other kind loses nothing typed. */
export interface RangeDraft {
  kind: DeviceKind
  ranges: Record<DeviceKind, TypedRange>
}

const newRange = (kind: DeviceKind): TypedRange => ({
  ip_range: '',
  ports: Object.fromEntries(KINDS[kind].ports.map(({ field, usual }) => [field, usual])),
})

export const newRangeDraft = (): RangeDraft => ({
  kind: 'dobot',
  ranges: { dobot: newRange('dobot'), zebra_printer: newRange('zebra_printer') },
})

/** The range as the cluster takes it. The cluster refuses addresses with copied blanks. */
export function rangeOf({ kind, ranges }: RangeDraft) {
  const { ip_range = '', ports } = ranges[kind]
  return { ip_range: ip_range.trim(), device_type: kind, ...ports }
}

/** The names of the inputs that are empty or zero. */
export const missingIn = (draft: RangeDraft): string[] =>
  Object.entries(rangeOf(draft)).flatMap(([field, value]) => (value ? [] : [field]))
