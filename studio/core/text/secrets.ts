import { isSecret, MASK } from '#libs/secrets'

/** The same value, and nothing in its place of a secret but a mask. For `JSON.stringify` too. */
export const maskSecret = (field: string, value: unknown): unknown => (isSecret(field) && value ? MASK : value)
