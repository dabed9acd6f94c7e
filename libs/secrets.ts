/** The fields that open somebody's account at another service. They are never shown, copied or told. */
const SECRETS = /^oauth_(access|refresh)_token$/

export const MASK = '•••'

export const isSecret = (field: string): boolean => SECRETS.test(field)

/** A function for `JSON.stringify` and `JSON.parse` that leaves secrets out. */
export const withoutSecret = (field: string, value: unknown): unknown => (isSecret(field) ? undefined : value)
