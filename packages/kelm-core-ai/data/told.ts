// Records as a model is told them: no credential leaves, and no endless text.

import { isCredential } from '#libs/secrets'
import { isObject } from '#libs/values'

const HIDDEN = '[hidden]'
const LONGEST = 2000
/** What gives a credential away in addresses, headers and lines of a log, each with what is kept of it. */
const IN_TEXTS: readonly (readonly [RegExp, string])[] = [
  [/\b\d+-[0-9a-f]{48}\b/g, HIDDEN],
  [/\b(Bearer|Basic)\s+[\w.~+/=-]{8,}/gi, `$1 ${HIDDEN}`],
  [/(access_token\/)[^/?#\s"]+/gi, `$1${HIDDEN}`],
  [/((?:token|secret|password|passwd|api[_-]?key)[\w.-]*["']?\s*[=:]\s*["']?)[^\s&"',;]+/gi, `$1${HIDDEN}`],
]
/** Fields that name the value beside them, as those of headers and settings do. */
const NAMES = ['key', 'name', 'label', 'id']

/** The value of a record without what its names call a credential, and without what looks like one. */
export function told(value: unknown): unknown {
  if (typeof value === 'string') return textTold(value)
  if (Array.isArray(value)) return value.map(told)
  if (!isObject(value)) return value
  const isPair = NAMES.some((name) => typeof value[name] === 'string' && isCredential(value[name]))
  return Object.fromEntries(
    Object.entries(value).map(([name, inner]) => {
      const isHidden = isCredential(name) || (isPair && name === 'value')
      return [name, isHidden && (inner ?? null) !== null && typeof inner !== 'boolean' ? HIDDEN : told(inner)]
    }),
  )
}

/** Groups have names of the asker's choice, so only their values are looked at. */
export function groupsTold(value: unknown): unknown {
  if (typeof value === 'string') return textTold(value)
  if (Array.isArray(value)) return value.map(groupsTold)
  if (!isObject(value)) return value
  return Object.fromEntries(Object.entries(value).map(([name, inner]) => [name, groupsTold(inner)]))
}

function textTold(text: string): string {
  const safe = IN_TEXTS.reduce((said, [credential, kept]) => said.replace(credential, kept), jsonTold(text))
  return safe.length > LONGEST ? `${safe.slice(0, LONGEST)}… (${safe.length} characters in all)` : safe
}

/** Requests and jobs hold records as texts. */
function jsonTold(text: string): string {
  if (!/^\s*[[{]/.test(text)) return text
  try {
    return JSON.stringify(told(JSON.parse(text)))
  } catch {
    return text
  }
}

/** The record with all its fields side by side, as "_meta.created". Lists stay lists. */
export function flat(record: object, before = ''): Record<string, unknown> {
  return Object.assign(
    {},
    ...Object.entries(record).map(([name, value]) =>
      isObject(value) ? flat(value, `${before}${name}.`) : { [`${before}${name}`]: value },
    ),
  )
}
