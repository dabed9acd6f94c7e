// The reports of devices since the page was opened, as the dashboard shows them.

import { counted } from '#components/format/texts'
import { capabilityMeta, formatCapabilityValue } from '../model/capabilities'
import { nameOf } from '../model/devices'
import type { DeviceReport, Value } from '../model/records'

export interface ActivityEvent {
  key: number
  id: string
  name: string
  room: string
  type: string
  capability: string
  value: Value
  changed: boolean
  /** The time of the report, in seconds. */
  at: number
}

export interface Activity {
  /** Newest first. */
  events: readonly ActivityEvent[]
  /** The times of all reports in the last minutes. In a busy house there are more than the events go back. */
  times: readonly number[]
}

const MOST_EVENTS = 300
const MOST_ROWS = 60
const WINDOW = 300
const BAR = 10
const BARS = WINDOW / BAR
/** The seconds by which the clocks of cluster and window may differ. */
const AHEAD = 10

export const NO_ACTIVITY: Activity = { events: [], times: [] }

/** Adds a report. One that names no capability says nothing to the operator. */
export function withReport(activity: Activity, report: DeviceReport, now: number): Activity {
  const { device, capability, value, changed } = report
  if (!capability) return activity
  // A time that is too far away can't be shown, so the present counts.
  const at = Number.isNaN(new Date(report.at * 1000).getTime()) ? Math.floor(now) : report.at
  const { id, room, type } = device
  const key = (activity.events[0]?.key ?? 0) + 1
  const event = { key, id, name: nameOf(device), room, type, capability, value, changed, at }
  return {
    events: [event, ...activity.events.slice(0, MOST_EVENTS - 1)],
    times: [...activity.times.filter((time) => time >= now - WINDOW), at],
  }
}

export interface ActivityRow extends Omit<ActivityEvent, 'capability' | 'value'> {
  /** The newest value of each capability. */
  readings: { label: string; text: string }[]
  updates: number
}

/** The rows of the feed. Successive reports of one device stand in one row. */
export function activityRows(events: readonly ActivityEvent[]): ActivityRow[] {
  const rows: ActivityRow[] = []
  for (const { capability, value, ...event } of events) {
    let row = rows.at(-1)
    if (row?.id !== event.id) {
      if (rows.length === MOST_ROWS) break
      rows.push((row = { ...event, readings: [], updates: 0 }))
    }
    // The row keeps the key of its oldest report, and so its place in the document, while further ones come.
    row.key = event.key
    row.updates++
    row.changed ||= event.changed
    const { label } = capabilityMeta(capability)
    if (row.readings.some((reading) => reading.label === label)) continue
    row.readings.push({ label, text: formatCapabilityValue(capability, value) })
  }
  return rows
}

/** The activity of the last five minutes: a bar for every ten seconds, with its height in percent. */
export function pulseOf(times: readonly number[], now: number) {
  const start = now - WINDOW
  const counts = Array.from({ length: BARS }, () => 0)
  for (const at of times) {
    if (at >= start && at <= now + AHEAD) counts[Math.min(BARS - 1, Math.floor((at - start) / BAR))]!++
  }
  const most = Math.max(1, ...counts)
  return counts.map((count) => ({
    height: Math.max(3, Math.round((count / most) * 100)),
    title: counted(count, 'report'),
  }))
}

export function rateOf(times: readonly number[], now: number): string {
  const count = times.filter((at) => at >= now - WINDOW).length
  const perMinute = (count * 60) / WINDOW
  if (count === 0) return 'quiet'
  return perMinute < 1 ? `${count} in 5m` : `${Math.round(perMinute)}/min`
}
