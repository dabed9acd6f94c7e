const COMMON = `
  UTC Europe/Amsterdam Europe/London Europe/Berlin Europe/Paris Europe/Madrid America/New_York America/Los_Angeles
  Asia/Tokyo Australia/Sydney`

/** All that the browser knows; a few where it can't tell. */
export const TIME_ZONES: readonly string[] =
  (Intl as Partial<typeof Intl>).supportedValuesOf?.('timeZone') ?? COMMON.trim().split(/\s+/)

export const ownTimeZone = (): string => Intl.DateTimeFormat().resolvedOptions().timeZone || ''
