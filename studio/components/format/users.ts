import { isObject, textOf } from '#libs/values'
import { listOf, numberOf, type Row } from './row'

/** An address as `a*****@example.com`; the number of stars doesn't tell the length. */
export function maskEmail(value: unknown): string {
  const text = textOf(value)
  if (!text.includes('@')) return text
  let sum = 0
  for (let at = 0; at < text.length; at++) sum += text.charCodeAt(at)
  const first = text.split('@', 1)[0]!.slice(0, 1)
  return `${first}${'*'.repeat(4 + (sum % 6))}@${text.slice(text.lastIndexOf('@') + 1)}`
}

export function userDisplayName({ firstname, lastname, name, username }: Row): string {
  return firstname && lastname ? `${textOf(firstname)} ${textOf(lastname)}` : textOf(name || username)
}

const PLAIN_USER = '#6b7280'
const GROUP_COLORS = new Map([
  ['admin', '#3b82f6'],
  ['developer', '#8b5cf6'],
  ['employee', '#10b981'],
])

export const userGroup = (row: Row): string => textOf(row.permissions_group) || 'user'
export const userGroupColor = (row: Row): string => GROUP_COLORS.get(userGroup(row)) ?? PLAIN_USER

export function userBadgeStyle(row: Row): { color: string; background: string; border: string } {
  const color = userGroupColor(row)
  return { color, background: `${color}22`, border: `1px solid ${color}33` }
}

/** The parts that users have made of a blueprint, as "Anouk 60%", the largest first. */
export function blueprintContribution(row: Row): string[] {
  return listOf(row.user_contribution)
    .filter((part): part is Row => isObject(part) && Boolean(part.firstname))
    .toSorted((a, b) => numberOf(b.percentage) - numberOf(a.percentage))
    .map(({ firstname, percentage }) => `${textOf(firstname)} ${Math.round(numberOf(percentage))}%`)
}
