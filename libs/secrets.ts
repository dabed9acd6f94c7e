/** What opens somebody's account at another service. It is never shown, copied or told. */
const SECRETS = /^oauth_(access|refresh)_token$/

export const MASK = '•••'

export const isSecret = (field: string): boolean => SECRETS.test(field)

/** For `JSON.stringify` and `JSON.parse`: the same value without its secrets. */
export const withoutSecret = (field: string, value: unknown): unknown => (isSecret(field) ? undefined : value)
