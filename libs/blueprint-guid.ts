/** The form of every guid, of blueprints as of their blocks. */
export const GUID = /^[a-f0-9]{64}[a-z][0-9]{2}$/

/** Whether the name is a whole guid. An address may also name a blueprint by its short id. */
export const isBlueprintGuid = (name: string): boolean => GUID.test(name)
