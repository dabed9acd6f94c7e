// The draft of a system setting. The value of a secure setting stays with the cluster until the operator asks for it:
// an empty field then stands for the stored value, and is no change.

import type { NewerValue } from '#components/form/ask-to-replace'
import type { Row } from '#components/format/row'
import { textOf } from '#libs/values'
import { markOf } from './secure-settings'

export interface SettingDraft {
  label?: string
  description?: string
  is_secure: boolean
  value: string
  /** The stored value, as far as the page knows it. */
  known: string
  /** The cluster has a value that it doesn't show. */
  isKept: boolean
}

export function draftOf(record: Row): SettingDraft {
  const isKept = record.is_secure === true
  const value = isKept ? '' : textOf(record.value)
  const [label, description] = [textOf(record.label), textOf(record.description)]
  return { label, description, is_secure: isKept, value, known: value, isKept }
}

/** The fields that are compared to find changes. `value` is null unless a new one was typed. */
export const collectSetting = ({ label, description, is_secure, value, known }: SettingDraft) => ({
  label: textOf(label),
  description: textOf(description),
  is_secure,
  value: value === known ? null : value,
})
export type SettingFields = ReturnType<typeof collectSetting>

export const isHidden = ({ isKept, value, known }: SettingDraft): boolean => isKept && !value && !known

/** Shows the value that the cluster gave, unless something was typed meanwhile. */
export function reveal(draft: SettingDraft, value: string): void {
  if (isHidden(draft)) draft.value = draft.known = value
}

/** Hides a secure value again. Whatever was typed goes too. */
export function hide(draft: SettingDraft): void {
  if (draft.isKept) draft.value = draft.known = ''
}

/** The stored record with the changes. A value that wasn't changed is left out, and so stays with the cluster. */
export function recordToSend(stored: Row, changed: Partial<SettingFields>): Row {
  const record: Row = { ...stored, ...changed }
  if (changed.value == null) delete record.value
  return record
}

const LABELS = { label: 'the key', value: 'the value', description: 'the description' } as const

/** The changes that a colleague has made since the page was opened, and that this save would replace. */
export function newerThan(opened: Row, stored: Row, changed: Partial<SettingFields>): NewerValue[] {
  return Object.entries(LABELS).flatMap(([key, label]) => {
    const typed = changed[key as keyof typeof LABELS]
    const [was, now] = [opened, stored].map((record) => (key === 'value' ? markOf(record) : textOf(record[key])))
    if (typed == null || now === was || now === typed) return []
    return [key === 'value' && stored.is_secure ? { label, isUnsure: true } : { label, value: now }]
  })
}
