const isMac = (userAgent: string) => /mac/i.test(userAgent)

export const modKeyLabel = (userAgent: string): string => (isMac(userAgent) ? '⌘' : 'Ctrl+')

export const shiftShortcutLabel = (userAgent: string, key = 'K'): string =>
  `${isMac(userAgent) ? '⇧⌘' : 'Ctrl+Shift+'}${key}`
