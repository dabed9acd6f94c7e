// Every engine's program tells its version as three numbers.

/** The first one in a text. */
export const parseVersion = (text: unknown): string | null =>
  typeof text === 'string' ? (/\d+\.\d+\.\d+/.exec(text)?.[0] ?? null) : null

/** Below 0 when the first is the older; for `sort`. */
export function compareVersions(a: string, b: string): number {
  const [one, other] = [a, b].map((version) => version.split('.').map((part) => Number(part) || 0))
  for (const at of [0, 1, 2]) {
    const difference = (one![at] ?? 0) - (other![at] ?? 0)
    if (difference !== 0) return Math.sign(difference)
  }
  return 0
}

/** Whether a version may run. None is too new. */
export function versionVerdict(
  version: unknown,
  floor: { min: string; refused?: readonly string[] },
): 'ok' | 'old' | 'refused' | 'unknown' {
  if (typeof version !== 'string' || parseVersion(version) !== version) return 'unknown'
  if (floor.refused?.includes(version)) return 'refused'
  return compareVersions(version, floor.min) >= 0 ? 'ok' : 'old'
}
