/** The form of every guid, of blueprints as of their blocks. */
export const GUID = /^[a-f0-9]{64}[a-z][0-9]{2}$/

/** Whether it is a whole guid. An address may also name a blueprint by its short id. */
export const isGuid = (value: unknown): value is string => typeof value === 'string' && GUID.test(value)
