import { findField } from '#components/search/query'
import type { Row } from '#components/format/row'
import { Format } from '#core/text/format'
import { plainText } from '#core/text/html'
import { expect, test } from 'vitest'
import { destinationCell, eventCell } from './cells'
import { AUDIT_EVENTS } from './events'
import { auditedRequests, auditLog } from './lists'

const linesOf = (cell: unknown) =>
  String(cell)
    .split(/<p[^>]*>/)
    .map((part) => plainText(part).replace(/\s+/g, ' ').trim())

const entry = (event: string, data: Row = {}, more: Row = {}): Row => ({ event, name: 'Robin Vale', data, ...more })
const ADMIN = { user_guid: 'u1', username: 'mira' }

test.each<[string, Row, string[]]>([
  [
    'a blocked address, with what to allow',
    entry('blocked_outbound_request', {
      host: 'h.internal',
      action_type: 'call',
      action_guid: 'a',
      blueprint_guid: 'b',
      allowlist_entries: ['h.internal', '10.0.0.1'],
    }),
    [
      'Outbound request blocked',
      'What h.internal is a private/internal address',
      'Who Robin Vale',
      'Where call open in studio',
      'Fix add h.internal or 10.0.0.1 to http_outbound_allowlist',
    ],
  ],
  [
    'a blocked name without advice or block',
    entry('blocked_outbound_request', { host: 'h', resolved_ip: '10.0.0.1' }, { name: '', username: '' }),
    ['Outbound request blocked', 'What h resolved to 10.0.0.1, a private/internal address', 'Who system'],
  ],
  [
    'a sign-in that is not finished',
    entry('cluster_admin_login', { method: 'password', verified: false }),
    [
      'Cluster Admin signed in',
      'What authenticated with a password — 2FA still pending',
      'Who Robin Vale',
      'Where unknown IP',
      'Fix if this was not expected, revoke the session and review cluster admins',
    ],
  ],
  [
    'a storage whose index stayed',
    entry('removed_storage', {
      storage: 'carts',
      documents: 0,
      index_dropped: false,
      index_drop_error: 'e'.repeat(200),
    }),
    [
      'Storage deleted',
      'What carts (it was empty)',
      'Who Robin Vale',
      'Where backing index NOT dropped',
      `Fix an orphaned index is still holding shards and needs deleting by hand: ${'e'.repeat(120)}`,
    ],
  ],
  [
    'details that came as text, and happened more than once',
    { event: 'view_secure', username: 'demo', payload: '{"key":"token","count":5,"first_seen":60,"last_seen":120}' },
    [
      'Secret value revealed ×5',
      'What token was read in plain text',
      'Who demo',
      `${Format.dateTime(60)} → ${Format.dateTime(120)}`,
    ],
  ],
  ['details that nobody can read', { event: 'modified_version', payload: '{' }, ['Core version changed', 'Who system']],
  [
    'a key of the settings',
    entry('created', { label: 'token' }, { type: 'settings_key' }),
    ['System key created', 'What token', 'Who Robin Vale'],
  ],
  ['another thing that was created', entry('created', { label: 'x' }, { type: 'page' }), ['created', 'Who Robin Vale']],
  ['an event named like a method', entry('constructor', ADMIN), ['constructor', 'Who Robin Vale']],
])('tells %s', (_, row, lines) => expect(linesOf(eventCell(row, 'h'))).toEqual(lines))

test('a request with a long address shows its beginning, and the host that it stands for', () => {
  const url = `https://a.example/${'x'.repeat(200)}`
  const row = { url, host: 'a.example', count: 150, first_seen: 60, last_seen: 60 }
  expect(linesOf(destinationCell(row))).toEqual([
    `${url.slice(0, 110)}… ×150`,
    'sample URL — grouped by host a.example',
  ])
  expect(String(destinationCell(row))).toContain('badge warn')
  expect(linesOf(destinationCell({ ...row, count: 1 }))).toEqual([`${url.slice(0, 110)}…`])
})

/** Every detail that an event can have, each with this text. */
const full = (text: string): Row => {
  const names = `host resolved_ip action_type action_guid blueprint_guid method ip user_agent user_guid username storage
    index_drop_error label key version range setting resolution message`.split(/\s+/)
  return { ...Object.fromEntries(names.map((name) => [name, text])), is_admin: true, allowlist_entries: [text] }
}

/** All cells of a list, drawn for this entry. */
const drawn = (list: typeof auditLog, row: Row) =>
  list.columns.map((column) => String(column.render!(row[column.name], row, 'h'))).join('')

test('whatever an entry holds stays text, and every chip names a field that its list can filter on', () => {
  const odd = `"><img src=x onerror='a()'>`
  const entries = Object.entries(AUDIT_EVENTS).flatMap(([event, { onlyWhen = odd }]) => [
    { event, type: onlyWhen, name: odd, node: odd, data: full(odd) },
    { event, type: onlyWhen, username: odd, data: { ...full(odd), resolved_ip: '' } },
  ])
  const requests = [{ ...full(odd), url: odd, node: odd, count: 2 }]
  for (const [list, rows] of [
    [auditLog, entries],
    [auditedRequests, requests],
  ] as const) {
    const markup = rows.map((row) => drawn(list, row)).join('')
    expect(markup).not.toContain('<img')
    // A name that turns the direction of reading would turn the words beside it, too.
    const ours = markup.replace(/<(bdi|code|a)\b[^>]*>[^<]*<\/\1>/g, '').replace(/<[^>]*>/g, '')
    expect(ours).not.toContain('onerror')
    const fields = new Set([...markup.matchAll(/data-filter-field="([^"]+)"/g)].map(([, field]) => field))
    expect(fields.size).toBeGreaterThan(1)
    for (const field of fields) expect(findField(list.searchConfig, field), field).toBeDefined()
  }
})
