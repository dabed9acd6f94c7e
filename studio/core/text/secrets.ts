import { isSecret, MASK } from '#libs/secrets'

/** Masks the value of a secret field and answers any other as it is. It can be handed to `JSON.stringify`. */
export const maskSecret = (field: string, value: unknown): unknown => (isSecret(field) && value ? MASK : value)
