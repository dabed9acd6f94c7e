import { textOf } from '#libs/values'
import { escapeHtml } from '../format/escape-html'

/** Text in which tags are tags. Only `html` makes it, so that no value of a record can. */
export class Markup {
  constructor(private readonly text: string) {}

  toString(): string {
    return this.text
  }
}

const markupOf = (value: unknown): string => {
  if (value instanceof Markup) return value.toString()
  if (Array.isArray(value)) return value.map(markupOf).join('')
  return escapeHtml(textOf(value))
}

/**
 * Markup for a column's `render`: html`<code title="${row.uri}">${row.ip}</code>`. Every value stands there as text,
 * unless it was made by `html` itself.
 */
export const html = (texts: TemplateStringsArray, ...values: unknown[]): Markup =>
  new Markup(String.raw({ raw: texts }, ...values.map(markupOf)))
