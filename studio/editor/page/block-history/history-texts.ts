import { initialsFrom } from '#libs/letters'
import { isObject, textOf } from '#libs/values'

/** The name of a field as words: "custom_pins" and "customPins" become "Custom pins". */
export function formatFieldName(key: string): string {
  const words =
    key
      .replaceAll('_', ' ')
      .replace(/([a-z])([A-Z])/g, '$1 $2')
      .toLowerCase() || 'value'
  return words.charAt(0).toUpperCase() + words.slice(1)
}

const CHANGE_TYPES: Readonly<Record<string, string>> = {
  changed_value: 'Value',
  changed_out_pins: 'Output connections',
  changed_in_pins: 'Input connections',
  changed_fields: 'Fields',
  changed_array: 'Array',
  changed_storages: 'Storages',
  changed_scopes: 'Scopes',
  changed_field_type: 'Field type',
  changed_event: 'Event',
  active_state: 'Active state',
  removed_action: 'Removed',
  blueprint_saved: 'Saved',
}

export const formatChangeType = (type: string): string =>
  CHANGE_TYPES[type] ?? formatFieldName(type.replace('changed_', ''))

const nameOf = (person: unknown, ...others: string[]): string => {
  if (!isObject(person)) return ''
  const name = [person.firstname, person.lastname].map(textOf).join(' ').trim()
  return name || others.map((field) => textOf(person[field])).find(Boolean) || ''
}

/** The name of the person who saved, as the cluster noted it at that time. */
export function userOf(created_by: unknown, first_created_by: unknown): string {
  const people = [created_by, first_created_by].flatMap((by) => [
    nameOf(isObject(by) && by.user, 'name'),
    nameOf(by, 'username', 'name'),
  ])
  return people.find(Boolean) ?? 'Unknown'
}

export const initialsOf = (name: string): string => initialsFrom(name.split(/\s+/).filter(Boolean)) || '?'

/** The colour of a person, always the same for a name. */
export function avatarColor(name: string): string {
  let hash = 0
  for (const character of name || '?') hash = (hash * 31 + character.charCodeAt(0)) | 0
  const hue = Math.abs(hash) % 360
  return `linear-gradient(135deg, hsl(${hue} 55% 52%), hsl(${(hue + 30) % 360} 60% 42%))`
}
