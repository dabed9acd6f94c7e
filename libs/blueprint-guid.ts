const BLUEPRINT_GUID = /^[a-f0-9]{64}[a-z][0-9]{2}$/

/** An address may also name a blueprint by its short id. */
export const isBlueprintGuid = (name: string): boolean => BLUEPRINT_GUID.test(name)
