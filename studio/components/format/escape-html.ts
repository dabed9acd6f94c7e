const ENTITIES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' }
const CHARACTERS = Object.fromEntries(Object.entries(ENTITIES).map(([character, entity]) => [entity, character]))

/** For every text from a cluster that goes into markup, in an element or in an attribute. */
export const escapeHtml = (text: string): string => text.replace(/[&<>"']/g, (character) => ENTITIES[character]!)

export const unescapeHtml = (markup: string): string =>
  markup.replace(/&(amp|lt|gt|quot|#39);/g, (entity) => CHARACTERS[entity]!)
