/** What opens somebody's account at another service. It is never shown, copied or told. */
const SECRETS = /^oauth_(access|refresh)_token$/

export const MASK = '•••'

export const isSecret = (field: string): boolean => SECRETS.test(field)

/** The same value, and nothing in its place of a secret but a mask. For `JSON.stringify` too. */
export const maskSecret = (field: string, value: unknown): unknown => (isSecret(field) && value ? MASK : value)
