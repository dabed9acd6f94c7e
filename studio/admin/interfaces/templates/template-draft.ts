// The settings of a template: its name, its texts for search engines, and the sources that its pages may load from.

import type { Row } from '#components/format/row'
import { isObject, textOf } from '#libs/values'

/** Keys of `csp`, each a list of sources. */
export const SOURCES = {
  default: 'Default-src',
  child: 'Child-src',
  script: 'Script-src',
  connect: 'Connect-src',
  img: 'Img-src',
  style: 'Style-src',
  font: 'Font-src',
} as const

export const DISABLE_CSP = 'Disable CSP'

/** Keys of `defaults`. */
export const METADATA = {
  title: { label: 'Title', description: 'Page title for SEO' },
  description: { label: 'Description', description: 'Meta description for search engines' },
  image: { label: 'Image', description: 'Social sharing preview image' },
} as const

export interface TemplateDraft {
  /** Empty until it is chosen for a new template; templates older than the types have none. */
  type: string
  name?: string
  csp: Partial<Record<keyof typeof SOURCES, string>> & { disable?: boolean }
  /** A new template has none yet. */
  defaults?: Partial<Record<keyof typeof METADATA, string>>
}

const partOf = (value: unknown) => (isObject(value) ? { ...value } : {})

export const newTemplate = (): TemplateDraft => ({ type: '', name: '', csp: {} })

export const draftOf = (record: Row): TemplateDraft => ({
  type: textOf(record.type),
  name: textOf(record.name),
  csp: partOf(record.csp),
  defaults: partOf(record.defaults),
})

const PARTS = ['csp', 'defaults'] as const
const KEYS = { csp: ['disable', ...Object.keys(SOURCES)], defaults: Object.keys(METADATA) }

/** The values that are compared to find changes, by the name of their input, as "csp.script". */
export function collectTemplate({ name, type, ...parts }: TemplateDraft): Record<string, unknown> {
  const inner = PARTS.flatMap((part) => {
    const values = new Map<string, unknown>(Object.entries(parts[part] ?? {}))
    return KEYS[part].map((key) => [`${part}.${key}`, values.get(key)])
  })
  return { name: textOf(name), type, ...Object.fromEntries(inner) }
}

export function labelOf(name: string): string {
  const [part, key = ''] = name.split('.')
  if (part === 'csp') return SOURCES[key as keyof typeof SOURCES] ?? DISABLE_CSP
  return METADATA[key as keyof typeof METADATA]?.label ?? 'Name'
}

/** The fields to send: the cluster takes `csp` and `defaults` whole, so they are those of `stored` with the changes. */
export function fieldsToSend(changed: Readonly<Record<string, unknown>>, stored: Row): Row {
  const fields: Row = {}
  for (const [name, value] of Object.entries(changed)) {
    const [part = '', key] = name.split('.')
    fields[part] = key ? { ...partOf(fields[part] ?? stored[part]), [key]: value } : value
  }
  return fields
}
