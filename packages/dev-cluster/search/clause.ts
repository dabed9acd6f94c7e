/** The score of a record, or `NONE` when it does not match. Made once for a body, called for every record. */
export type Clause = (record: object) => number

export const NONE = -1
