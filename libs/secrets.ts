/** The fields that open somebody's account at another service. They are never shown, copied or told. */
const SECRETS = /^oauth_(access|refresh)_token$/

export const MASK = '•••'

export const isSecret = (field: string): boolean => SECRETS.test(field)

/** A function for `JSON.stringify` and `JSON.parse` that leaves secrets out. */
export const withoutSecret = (field: string, value: unknown): unknown => (isSecret(field) ? undefined : value)

/** Whether a field, a header or a setting of this name holds a credential of any kind. */
export const isCredential = (name: string): boolean =>
  /token|secret|password|passwd|authorization|cookie|credential|api[_-]?key/i.test(name)
