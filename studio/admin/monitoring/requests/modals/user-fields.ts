import { guidOf, listOf, type Row } from '#components/format/row'
import { isObject, textOf } from '#libs/values'
import { exactTime } from '../request-facts'

export interface UserField {
  label: string
  text: string
  canBeCopied: boolean
  /** The value gives more rights than its length tells. */
  isWarning?: boolean
}

/** Fields that are never shown, whatever the cluster sends. */
const SECRETS = new Set(['salt', 'password', '_meta'])
const LAST = 100
const TIMES = new Set(['last_activity', 'last_activity_date'])

const titled = (words: string[]) => words.map((word) => word.charAt(0).toUpperCase() + word.slice(1)).join(' ')
const plain = (value: unknown) => (isObject(value) ? JSON.stringify(value) : textOf(value))

/** The fields of the user behind a request, in the order in which they are shown. */
export function visibleFields(user: Row): UserField[] {
  const guid = { label: 'GUID', text: guidOf(user), canBeCopied: true, order: 0 }
  const others = Object.entries(user)
    .filter(([key]) => !SECRETS.has(key))
    .map(([key, value]) => ({ label: titled(key.split('_')), order: 50, ...shown(key, value) }))
  return [guid, ...others]
    .filter(({ text }) => text !== '')
    .toSorted((a, b) => a.order - b.order || a.label.localeCompare(b.label))
}

function shown(
  key: string,
  value: unknown,
): Partial<UserField> & { text: string; canBeCopied: boolean; order?: number } {
  if (key === 'settings' && isObject(listOf(value)[0])) {
    const on = listOf(value).filter((one): one is Row => isObject(one) && one.value === 'on')
    const names = on.map((one) =>
      titled(
        textOf(one.key)
          .replace(/^setting_/, '')
          .split('_'),
      ),
    )
    return { label: 'Enabled Settings', text: names.join('\n'), canBeCopied: false, order: LAST }
  }
  if (Array.isArray(value)) {
    const text = value.map(plain).join(', ')
    if (key !== 'customer_scopes') return { text, canBeCopied: true }
    return { label: 'Admin Scopes', text, canBeCopied: true, isWarning: value.includes('*') }
  }
  if (TIMES.has(key) && typeof value === 'number') {
    return { text: value ? exactTime(value) : 'N/A', canBeCopied: false }
  }
  if (typeof value === 'boolean') return { text: value ? 'Yes' : 'No', canBeCopied: false }
  return { text: plain(value), canBeCopied: true }
}
