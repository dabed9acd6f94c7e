export interface Mutation {
  key: string
  /** The new value. Without one the field is cleared. */
  value?: unknown
  type: 'set.field'
}

/** The fields to change, as the cluster takes them with a PUT. */
export const setFields = (fields: object): Mutation[] =>
  Object.entries(fields).map(([key, value]) => ({ key, value, type: 'set.field' }))
