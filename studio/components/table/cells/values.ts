import { Format } from '#core/text/format'
import { textOf } from '#libs/values'
import { ArrowUp, Check, CircleCheck, CircleDashed, Clock, OctagonX, User, X } from '@lucide/vue'
import { h, type Component } from 'vue'
import { getApiDeviceIcon, getApiDeviceTitle } from '../../format/devices'
import { listOf, numberOf } from '../../format/row'
import { joinArray, translateDeployType, truncateUrl } from '../../format/texts'
import {
  convertUserActivityDate,
  convertUserActivitySecondsToReadableFormat,
  getApiDuration,
  getRevisionsExecutionDate,
} from '../../format/times'
import { maskEmail } from '../../format/users'
import CountryFlag from '../../page/CountryFlag.vue'
import type { DrawCell } from './cell'
import { badge, code, faint, icon, kindStyle, type Tone } from './draw'

// Requests are logged with small letters, audits with capitals.
const METHODS: Record<string, Tone> = { put: 'purple', delete: 'bad', get: 'info', post: 'ok' }
const AUDITED_METHODS: Record<string, Tone> = { PUT: 'purple', DELETE: 'bad', GET: 'info', POST: 'ok' }
const CODES: Record<string, Tone> = {
  200: 'ok',
  201: 'info',
  300: 'purple',
  401: 'bad',
  402: 'bad',
  403: 'bad',
}
const FAILED = 500

const STATES: Record<string, { text: string; look: string; shape: Component }> = {
  scheduled: { text: 'Scheduled', look: 'updated', shape: Clock },
  pending: { text: 'Scheduled', look: 'updated', shape: Clock },
  executed: { text: 'Executed', look: 'created', shape: Check },
  executing: { text: 'Executing', look: 'renamed', shape: CircleDashed },
  failed: { text: 'Failed', look: 'removed', shape: X },
}

const toned = (value: unknown, tones: Record<string, Tone>) => {
  const text = textOf(value)
  return text ? badge(text.toUpperCase(), Object.hasOwn(tones, text) ? tones[text] : '') : null
}

/** Lets an e-mail address in a narrow column go on in another line, behind its "@". */
const breakable = (email: string) => email.split(/(?<=@)/).flatMap((part, at) => (at ? [h('wbr'), part] : [part]))

const activityBadge = (look: string, shape: Component, text: string) =>
  h('span', { class: ['activity-badge', look] }, [icon(shape, { class: 'i-xs' }), text])

/** The badge for the state of a job; null for an unknown one. */
export function queueBadge(value: unknown) {
  const state = textOf(value)
  if (!Object.hasOwn(STATES, state)) return null
  const { text, look, shape } = STATES[state]!
  return activityBadge(look, shape, text)
}

/** A time that has passed or is to come, as "3 days ago". */
export const relativeTime = (seconds: unknown): string =>
  numberOf(seconds) ? Format.ago(numberOf(seconds)) : 'Unknown'

const timeWith =
  (format: (seconds: number) => string): DrawCell =>
  ({ value }) =>
    numberOf(value) ? format(numberOf(value)) : ''

/** The most scopes that a cell shows. More would make the row higher than others. */
const MOST_SCOPES = 12
function scopeTone(scope: string): Tone {
  if (scope.startsWith('ip:')) return 'warn'
  if (scope === '*' || scope === '*loggedin') return 'purple'
  return scope === 'public' || scope === '*public' ? 'ok' : ''
}

/** Cells that show a value and nothing else. */
export const values = {
  'audited-request-method': ({ row }) => toned(row.method, AUDITED_METHODS),
  'apihistory-method': ({ row }) => toned(row.method, METHODS),
  'apihistory-code': ({ row: { status_code: code } }) =>
    numberOf(code) >= FAILED ? badge(textOf(code), 'bad') : toned(code, CODES),
  'apihistory-duration': ({ row }) => getApiDuration(row.duration, row.duration_us),
  'apihistory-device': ({ row }) => {
    const device = getApiDeviceIcon(row)
    const title = getApiDeviceTitle(row)
    return h('span', { title, role: 'img', 'aria-label': title, style: { color: device.color } }, [icon(device.icon)])
  },
  'deploy-type': ({ row }) =>
    activityBadge(row.type === 'update-component' ? 'renamed' : 'updated', ArrowUp, translateDeployType(row.type)),
  'deploy-blocks': ({ row }) => `${numberOf(row.blocks_deployed)} block(s)`,
  'storage-event-storages': ({ row }) => joinArray(row, 'storages'),
  'templates-revisions-date': ({ row }) => getRevisionsExecutionDate(row),
  'templates-revisions-actions': ({ row }) => textOf(row.changes_count || 1),
  user: ({ value }) => [icon(User), ' \u00a0 ', textOf(value)],
  'field-type': ({ value }) => [
    h('span', { class: 'dot kind-dot', style: kindStyle(value) }),
    ' \u00a0 ',
    textOf(value),
  ],
  'authentication-groups-seconds': timeWith(Format.readableNowPlusSeconds),
  'array-join'({ row, column }) {
    const text = joinArray(row, column.name, column.separator)
    return text && h('span', { class: 'few-lines', title: text }, text)
  },
  'user-activity-date': ({ row }) => convertUserActivityDate(row),
  'user-activity-seconds': ({ row }) => convertUserActivitySecondsToReadableFormat(row),
  'queue-executed-at': timeWith((seconds) => Format.dateCustom(seconds, 'DD-MM-YYYY HH:mm:ss')),
  boolean: ({ value, column: { booleanText = {} } }) =>
    value
      ? [icon(CircleCheck, { class: 'i-sm is-ok' }), '\u00a0\u00a0 ', booleanText.true || 'yes']
      : [icon(OctagonX, { class: 'i-sm is-bad' }), '\u00a0\u00a0 ', booleanText.false || 'no'],
  date: ({ value }) => relativeTime(value),
  datetime: timeWith(Format.dateTime),
  'date-human': timeWith(Format.dateHuman),
  approx: ({ value }) =>
    numberOf(value) ? Format.approx(numberOf(value)) : h('span', { style: { opacity: 0.75 } }, 'empty'),
  'country-flag': ({ row }) => h(CountryFlag, { countryCode: textOf(row.ip_country) }),
  'url-truncate': ({ value }) => h('span', { title: textOf(value) }, truncateUrl(value, 60)),
  badge: ({ value }) => (textOf(value) ? code(textOf(value)) : null),
  'users-email': ({ value }) => faint(breakable(maskEmail(value) || '—')),
  scopes({ value }) {
    const scopes = listOf(value).map(textOf)
    const rest = scopes.slice(MOST_SCOPES)
    return h('span', { class: 'badges' }, [
      scopes.slice(0, MOST_SCOPES).map((scope) => badge(scope, scopeTone(scope))),
      rest.length ? h('span', { class: 'badge', title: rest.join(', ') }, `+${rest.length}`) : null,
    ])
  },
  'blueprint-active': ({ row }) =>
    h('span', { class: ['pill', { on: row.active }] }, [
      h('span', { class: 'dot' }),
      row.active ? 'Active' : 'Inactive',
    ]),
  'queue-status': ({ row }) => queueBadge(row.state),
} satisfies Record<string, DrawCell>
