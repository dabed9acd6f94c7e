// The rules by which the page judges what is typed. Only an invalid colour stops a save: the other rules just tell the
// operator what the cluster will make of a value.

import { textOf } from '#libs/values'

export interface AllowlistEntry {
  value: string
  kind: string
  valid: boolean
  hint?: string
}

const NUMBER = /^(0|[1-9]\d{0,2})$/
const GROUP = /^[\da-f]{1,4}$/i
const LABEL = /^[a-z\d]([a-z\d-]*[a-z\d])?$/i
const SEPARATOR = /[,;\s]+/
const COLOR = /^#[\da-f]{6}$/i

export function isIPv4Address(text: string): boolean {
  const parts = text.split('.')
  return parts.length === 4 && parts.every((part) => NUMBER.test(part) && Number(part) <= 255)
}

export function isIPv6Address(text: string): boolean {
  const sides = text.split('::')
  const groups = sides.flatMap((side) => (side || sides.length === 1 ? side.split(':') : []))
  // An IPv4 address may stand in the place of the last two groups.
  const endsInIPv4 = sides.at(-1) !== '' && isIPv4Address(groups.at(-1)!)
  if (endsInIPv4) groups.splice(-1, 1, '0', '0')
  const isWhole = sides.length === 1 ? groups.length === 8 : sides.length === 2 && groups.length < 8
  return isWhole && groups.every((group) => GROUP.test(group))
}

export const isIpAddress = (text: string): boolean => (text.includes(':') ? isIPv6Address(text) : isIPv4Address(text))

export function isCidrRange(text: string): boolean {
  const [address = '', prefix = '', ...rest] = text.split('/')
  const longest = address.includes(':') ? 128 : 32
  return rest.length === 0 && /^\d+$/.test(prefix) && Number(prefix) <= longest && isIpAddress(address)
}

export const isHostName = (text: string): boolean => text.split('.').every((label) => LABEL.test(label))

const partsOf = (setting: unknown): string[] => textOf(setting).split(SEPARATOR).filter(Boolean)

export const splitSettingList = (setting: unknown): string[] => [...new Set(partsOf(setting))]
export const normalizeSettingList = (setting: unknown): string => splitSettingList(setting).join(',')

const invalidIn = (entries: readonly AllowlistEntry[]): number => entries.filter(({ valid }) => !valid).length

const REACHABLE_HOST = 'Reachable by this exact name, whatever address it resolves to'
const NO_DESTINATION = 'Not a valid hostname, IP, CIDR or *.suffix — the server ignores this entry'
const REACHABLE_RANGE = 'Every address in this CIDR range is reachable'
const NO_RANGE = 'Not a valid CIDR range — the server ignores this entry'
const REACHABLE_ADDRESS = 'This exact address is reachable, whatever hostname points at it'

function destination(text: string): AllowlistEntry {
  // Only the host of a pasted address counts.
  const [, pasted] = /:\/\/([^/?#]*)/.exec(text) ?? []
  const value = pasted ?? text
  if (value.startsWith('*.')) {
    const suffix = value.slice(2)
    const hint = `Matches any subdomain of ${suffix} (not the domain itself)`
    return { value, kind: 'wildcard', valid: isHostName(suffix), hint }
  }
  if (value.includes('/')) {
    const valid = isCidrRange(value)
    return { value, kind: 'range', valid, hint: valid ? REACHABLE_RANGE : NO_RANGE }
  }
  if (isIpAddress(value)) return { value, kind: 'address', valid: true, hint: REACHABLE_ADDRESS }
  const valid = isHostName(value)
  return { value, kind: 'host', valid, hint: valid ? REACHABLE_HOST : NO_DESTINATION }
}

/** The private or internal destinations that requests of blueprints may reach. */
export const outboundAllowlistEntries = (setting: unknown): AllowlistEntry[] => partsOf(setting).map(destination)
export const outboundAllowlistInvalidCount = (setting: unknown): number => invalidIn(outboundAllowlistEntries(setting))

function caller(value: string): AllowlistEntry {
  if (value.includes('/')) {
    const valid = isCidrRange(value)
    return { value, kind: valid ? 'range' : 'invalid range', valid }
  }
  if (isIpAddress(value)) return { value, kind: 'address', valid: true }
  return { value, kind: isHostName(value) && /[a-z]/i.test(value) ? 'hostname' : 'unreadable', valid: false }
}

/** The callers that may ask more often than the rate limit allows. */
export const rateLimitAllowlistEntries = (setting: unknown): AllowlistEntry[] => splitSettingList(setting).map(caller)
export const rateLimitAllowlistInvalidCount = (setting: unknown): number =>
  invalidIn(rateLimitAllowlistEntries(setting))

const colorOf = (setting: unknown): string => textOf(setting).trim()

export const isClusterColorInvalid = (setting: unknown): boolean => {
  const color = colorOf(setting)
  return color !== '' && !COLOR.test(color)
}

/** The colour that the picker shows, which can't be empty or invalid. */
export const clusterColorPreview = (setting: unknown): string =>
  COLOR.test(colorOf(setting)) ? colorOf(setting) : '#3b82f6'

export const isOriginatorInvalid = (setting: unknown): boolean => /[^a-z\d]/i.test(textOf(setting))
