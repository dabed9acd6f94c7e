import { valueAt } from '#components/format/row'
import { Format } from '#core/text/format'
import type { CoreVersion } from './upgrade-watch'

export function durationOf(startedAt: number, endedAt: number): string {
  if (!startedAt || !endedAt) return '< 1 second'
  const ms = endedAt - startedAt
  if (ms < 1000) return `${ms} ms`
  return ms < 60_000 ? `${Math.round(ms / 1000)} seconds` : `${Math.round(ms / 60_000)} minutes`
}

export const releaseOf = ({ version }: CoreVersion): string => version.split('-', 1)[0]!

export function versionLabel(entry: CoreVersion): string {
  const build = entry.version.split('-')[1] ?? ''
  const made = entry.timestamp ? Format.dateTime(entry.timestamp) : '-'
  return `${releaseOf(entry)} - ${build.slice(0, 16)} (${made})`
}

/** Is there a version beside the active one? If that one isn't known, any may be another. */
export function hasOtherVersions(versions: readonly CoreVersion[], active: unknown): boolean {
  const current = valueAt(active, 'current')
  return versions.length > 0 && (!current || versions.some(({ version }) => version !== current))
}
