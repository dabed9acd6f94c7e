import { textOf } from '#libs/values'

const ENTITIES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' }
const CHARACTERS = Object.fromEntries(Object.entries(ENTITIES).map(([character, entity]) => [entity, character]))

/** Text that is drawn as markup. Only `html` makes it, so that no value of a record can. */
export class Markup {
  constructor(private readonly text: string) {}

  toString(): string {
    return this.text
  }
}

const markupOf = (value: unknown): string => {
  if (value instanceof Markup) return value.toString()
  if (Array.isArray(value)) return value.map(markupOf).join('')
  return textOf(value).replace(/[&<>"']/g, (character) => ENTITIES[character]!)
}

/** Makes markup, as html`<code title="${row.uri}">${row.ip}</code>`. Values are escaped, unless `html` made them. */
export const html = (texts: TemplateStringsArray, ...values: unknown[]): Markup =>
  new Markup(String.raw({ raw: texts }, ...values.map(markupOf)))

/** Markup as a text of one line. */
export const plainText = (markup: string): string =>
  markup
    .replace(/<br\s*\/?>/gi, ' ')
    .replace(/<[^>]*>/g, '')
    .replace(/&(amp|lt|gt|quot|#39);/g, (entity) => CHARACTERS[entity]!)
