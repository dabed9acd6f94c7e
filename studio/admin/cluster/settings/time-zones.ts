const COMMON = `
  UTC Europe/Amsterdam Europe/London Europe/Berlin Europe/Paris Europe/Madrid America/New_York America/Los_Angeles
  Asia/Tokyo Australia/Sydney`

export const ownTimeZone = (): string => Intl.DateTimeFormat().resolvedOptions().timeZone || ''

const known = (Intl as Partial<typeof Intl>).supportedValuesOf?.('timeZone') ?? COMMON.trim().split(/\s+/)

/** All time zones that the browser knows, or a few if it can't tell. It also works in some others, such as UTC. */
export const TIME_ZONES: readonly string[] = [...new Set([...known, 'UTC', ownTimeZone()])].filter(Boolean)
