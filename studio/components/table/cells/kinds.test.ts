// @vitest-environment happy-dom
import { Logger } from '#core/events/logger'
import { beforeAll, expect, test, vi } from 'vitest'
import { h, render } from 'vue'
import { html } from '#core/text/html'
import type { Row } from '../types'
import type { CellTable } from './cell'
import type { CellKind } from './kinds'
import { TableCell } from './TableCell'

const NOW = 1_700_000_000

const table: CellTable = {
  host: 'h',
  typed: () => 'ord',
  isSelected: () => true,
  hasSelection: () => false,
  secureValue: () => undefined,
  rowActivityValues: () => [1],
  rowActivityLabel: () => '1 request',
  selectResult: vi.fn(),
  deleteResultRow: vi.fn(),
  openModal: vi.fn(),
  openResetModal: vi.fn(),
  viewUsergroupUsers: vi.fn(),
  restoreRemovedBlueprint: vi.fn(),
  showSecureSettingValue: vi.fn(),
  selectblueprintTag: vi.fn(),
}

/** A cell in one line: links as [text](address), with a star for a new window, buttons as {title text}. */
function read(node: Node): string {
  if (!(node instanceof HTMLElement)) return node instanceof SVGElement ? '' : (node.textContent ?? '')
  const text = [...node.childNodes].map(read).join('')
  if (node instanceof HTMLAnchorElement) {
    return `[${text || node.title}](${node.getAttribute('href')})${node.target && '*'}`
  }
  if (node.tagName === 'BUTTON') return `{${[node.title, text].filter(Boolean).join(' ')}}`
  if (node instanceof HTMLInputElement) return node.checked ? '[x]' : '[ ]'
  return node instanceof HTMLImageElement ? `<${node.alt}>` : text
}

function draw(kind: string, row: Row, column = {}): HTMLElement {
  const place = document.createElement('tr')
  render(h(TableCell, { row, table, column: { name: 'value', convert: kind as CellKind, ...column } }), place)
  return place.firstElementChild as HTMLElement
}
const look = (kind: string, row: Row, column = {}) =>
  read(draw(kind, row, column))
    .replace(/\s+/g, ' ')
    .trim()

beforeAll(() => {
  process.env.TZ = 'UTC'
  vi.useFakeTimers({ now: NOW * 1000 })
  window.type_colors = { value_main: '1, 2, 3' }
})

const meta = { _meta: { guid: 'a/b', created: NOW - 3 * 86_400 } }
const block = { ...meta, blueprint_guid: 'bp', action_guid: '0123456789' }
const BLOCK = '/h/blueprints/view/bp?action_guid=a%2Fb'
const NO_BLOCK = '/h/blueprints/view/?action_guid='
const user = { firstname: 'Ann', lastname: 'Lee' }
const made = { ...user, percentage: 60.4 }
const tags = [{ name: 'Orders', color: 'value' }]

/** Each kind with the record that it is made for, what it shows then, and what it shows of an empty record. */
const CASES: Record<CellKind, [full: Row, shows: string, empty: string]> = {
  'audited-request-guid': [block, '[012345](/h/blueprints/view/bp?a=01234567)*', '[](/h/blueprints/view/?a=)*'],
  'action-type-link': [{ ...block, type: 'query' }, `[query](${BLOCK})*`, `[](${NO_BLOCK})*`],
  'storage-event-blueprint': [{ ...block, blueprint_title: 'T' }, `[T](${BLOCK})*`, `[-](${NO_BLOCK})*`],
  'modals-name': [{ ...block, event: 'E' }, `[E](${BLOCK})*`, `[No name given](${NO_BLOCK})*`],
  'apihistory-uri': [
    { ...meta, uri: '/1/api/shop/x?p=2' },
    '[/shop/x](/h/apihistory/details/a%2Fb)*',
    '[](/h/apihistory/details/)*',
  ],
  'apihistory-details': [meta, '[Details](/h/apihistory/details/a%2Fb)*', '[Details](/h/apihistory/details/)*'],
  'components-name': [
    { ...meta, name: 'N' },
    '[N](/h/components/edit/a%2Fb)',
    '[- No name given](/h/components/edit/)',
  ],
  'redis-key-name': [{ key: 'C:{Id:Number}' }, '[c:{id}](/h/redis/keys/C:%7BId:Number%7D)', '[](/h/redis/keys/)'],
  'templates-name': [{ ...meta, name: 'Order' }, '[Order](/h/templates/a%2Fb/files)', '[](/h/templates//files)'],
  'templates-type': [{ ...meta, type: 'page' }, '[PAGE](/h/templates/a%2Fb/files)', ''],
  'templates-edit-settings': [meta, '[Edit settings](/h/templates/a%2Fb)', '[Edit settings](/h/templates/)'],
  'templates-revisions': [meta, '[Revisions](/h/templates/revisions/a%2Fb)', '[Revisions](/h/templates/revisions/)'],
  'blueprintfields-name': [{ ...meta, field: 'f' }, '[f](/h/bpfields/a%2Fb)', '[](/h/bpfields/)'],
  'systemlog-message': [
    { ...meta, message: 'ok' },
    '[ok...](/h/systemlogs/details/a%2Fb)',
    '[...](/h/systemlogs/details/)',
  ],
  'setting-edit': [meta, '[Edit](/h/settings/edit/a%2Fb)', '[Edit](/h/settings/edit/)'],
  'authentication-groups-edit': [meta, '[Edit](/h/authentication-groups/a%2Fb)', '[Edit](/h/authentication-groups/)'],
  'usergroups-edit': [meta, '[Edit](/h/usergroups/a%2Fb)', '[Edit](/h/usergroups/)'],
  'translations-key': [{ ...meta, key: 'k' }, '[k](/h/translations/edit/a%2Fb)', '[](/h/translations/edit/)'],
  'translations-edit': [meta, '[Edit](/h/translations/edit/a%2Fb)', '[Edit](/h/translations/edit/)'],
  'queue-title': [{ ...meta, service: 's', request: 'r' }, '[s.r](/h/queue/a%2Fb)', '[.](/h/queue/)'],

  select: [meta, '[x]', '[x]'],
  'remove-item': [meta, '{Delete}', '{Delete}'],
  'blueprint-restore': [meta, '{Restore}', '{Restore}'],
  'blueprint-storages': [meta, '{Storages}', '{Storages}'],
  'blueprint-fields': [meta, '{Fields}', '{Fields}'],
  'setting-revisions': [meta, '{Revisions}', '{Revisions}'],
  'usergroups-user-count': [meta, '{View users}', '{View users}'],
  'users-scopes': [{ custom_scopes: ['*'] }, '{1 scope 1}', '—'],

  'audited-request-method': [{ method: 'put' }, 'PUT', ''],
  'apihistory-method': [{ method: 'put' }, 'PUT', ''],
  'apihistory-code': [{ status_code: 404 }, '404', ''],
  'apihistory-duration': [{ duration: 1500 }, '1.5s', ''],
  'apihistory-device': [{ is_bot: true }, '', ''],
  'deploy-type': [{ type: 'update-component' }, 'Component Update', ''],
  'deploy-blocks': [{ blocks_deployed: 3 }, '3 block(s)', '0 block(s)'],
  'storage-event-storages': [{ storages: ['a', 'b'] }, 'a, b', ''],
  'templates-revisions-date': [{ executed: 1_709_630_851_000 }, '05-03-2024 09:27', '-'],
  'templates-revisions-actions': [{ changes_count: 4 }, '4', '1'],
  user: [{ value: 'ann' }, 'ann', ''],
  'field-type': [{ value: 'text' }, 'text', ''],
  'authentication-groups-seconds': [{ value: 7200 }, '2 hours', ''],
  'array-join': [{ value: ['a', 'b'] }, 'a, b', ''],
  'user-activity-date': [
    { first_activity_at: 1_709_633_220, last_activity_at: 1_709_639_520 },
    '2024-03-05 10:00 - 11:45',
    '',
  ],
  'user-activity-seconds': [{ first_activity_at: NOW - 9000, last_activity_at: NOW - 1800 }, '~ 2 hours', ''],
  'queue-executed-at': [{ value: 1_709_629_651 }, '05-03-2024 09:07:31', ''],
  boolean: [{ value: 1 }, 'yes', 'no'],
  date: [{ value: NOW - 3 * 86_400 }, '3 days ago', 'Unknown'],
  datetime: [{ value: 1_709_629_651 }, '05-03-2024 09:07', ''],
  'date-human': [{ value: NOW - 7200 }, '2 hours ago', ''],
  approx: [{ value: '1234' }, '1.2k', 'empty'],
  'country-flag': [{ ip_country: 'nl' }, '<NL>', '<Unknown>'],
  'url-truncate': [{ value: 'x'.repeat(61) }, `${'x'.repeat(57)}...`, ''],
  badge: [{ value: 'v' }, 'v', ''],
  'users-email': [{ value: 'plain' }, 'plain', '—'],
  scopes: [{ value: ['ip:1', 'public'] }, 'ip:1public', ''],
  'blueprint-active': [{ active: true }, 'Active', 'Inactive'],
  'queue-status': [{ state: 'pending' }, 'Scheduled', ''],

  'deploy-title': [
    { type: 'remove-component', component_guid: 'c', component_name: 'C', component_file_hash: 'f00' },
    '[C](/h/components/edit/c)f00',
    '---',
  ],
  'deploy-by': [{ user }, 'AL Ann Lee', ''],
  'endpoints-name': [
    { ...block, event: '/shop', type: 'on_startup_register_uri_get' },
    `[/shop get](${BLOCK})`,
    `[ ](${NO_BLOCK})`,
  ],
  'pages-title': [
    { ...block, event: '/shop', blueprint_title: 'Shop' },
    `[/shop](${BLOCK})*Shop`,
    `[N/A](${NO_BLOCK})*N/A`,
  ],
  'storages-name': [{ ...meta }, '[a/b](/h/storages/a%2Fb)', '[](/h/storages/)'],
  'users-name': [
    { ...meta, ...user, username: 'ann' },
    '[Ann Lee](/h/users/view/a%2Fb)ann user',
    '[](/h/users/view/) user',
  ],
  'users-actions': [
    meta,
    '[User activity](/h/user/details/a%2Fb){Reset login attempts}',
    '[User activity](/h/user/details/){Reset login attempts}',
  ],
  'blueprint-title': [
    { ...meta, title: 'Order', info: { events: ['/orders'] }, created_by: user },
    '[Order](/h/blueprints/view/a%2Fb) (api: /orders) Ann Lee',
    '[](/h/blueprints/view/)--',
  ],
  'blueprint-row': [
    { short_id: 's1', title: '<i>', info: { fields: ['a', 'a', 'b'] }, user_contribution: [made], tags },
    '[<i>](/h/blueprints/view/s1)2Ann 60%{Filter blueprints with this tag orders}',
    '[- No title -](/h/blueprints/view/)',
  ],
  'blueprint-tags': [{ value: tags }, '{orders}', ''],
  'setting-title': [{ ...meta, label: 'L', description: 'D' }, '[L](/h/settings/edit/a%2Fb)D', '[](/h/settings/edit/)'],
  'setting-value': [{ value: '12345678901234' }, '1234567890123...', ''],
  'translations-count': [
    { count: 2, translations: [{ language: 'en' }, { language: 'xx' }] },
    '<GB>EN<Unknown>XX',
    '<Unknown>',
  ],
  'queue-running-since': [{ run_on: NOW - 120 }, '2 minutes ago', 'Unknown'],
  'queue-took': [{ running_time: 600 }, '600ms', '-'],
}

test.each(Object.entries(CASES))('%s', (kind, [full, shows, empty]) => {
  expect([look(kind, full), look(kind, {})]).toEqual([shows, empty])
})

test('whatever a field holds, every kind draws something', () => {
  const odd = [null, 0, -1, Number.NaN, 'x', true, [], {}, [null], ['x'], [[]], [{}], { guid: {} }]
  const failed = vi.spyOn(Logger.prototype, 'error')
  for (const [kind, [full]] of Object.entries(CASES)) {
    for (const field of ['value', ...Object.keys(full)]) {
      for (const value of odd) draw(kind, { ...full, [field]: value })
    }
  }
  expect(failed.mock.calls).toEqual([])
})

test('a cache key that a browser would take for the folder above has a page all the same', () => {
  expect(look('redis-key-name', { key: '..' })).toBe('[..](/h/redis/keys/..%20)')
})

test('the words of the search box are marked, and the text around them stays text', () => {
  expect(draw('setting-title', { label: '<b>Order</b>' }).innerHTML).toContain('&lt;b&gt;<mark>Ord</mark>er&lt;/b&gt;')
})

test.each([
  [200, 'ok'],
  [404, ''],
  [500, 'bad'],
  [502, 'bad'],
])('a request that ended with %s stands out: "%s"', (status_code, tone) =>
  expect(draw('apihistory-code', { status_code }).querySelector('.badge')!.className).toBe(`badge ${tone}`.trim()),
)

test.each([
  [50, ['ok', 'off', 'off', 'off']],
  [600, ['warn', 'warn', 'off', 'off']],
  [50_000, ['warn', 'warn', 'warn', 'warn']],
  [undefined, ['bad', 'bad', 'bad', 'bad']],
])('a job of %s ms is that slow', (running_time, tones) => {
  const bars = [...draw('queue-took', { running_time }).querySelectorAll('rect')]
  expect(bars.map((bar) => /--(?:text-)?(\w+)/.exec(bar.getAttribute('fill')!)![1])).toEqual(tones)
})

test.each([
  ['an unknown kind shows the value', { convert: 'none' }, { value: [1] }, '[ 1 ]'],
  ['words of its own', { convert: 'boolean', booleanText: { true: 'Enabled' } }, { value: true }, 'Enabled'],
  ['only the other word', { convert: 'boolean', booleanText: { true: 'Enabled' } }, {}, 'no'],
  ['a separator of its own', { convert: 'array-join', separator: ' | ' }, { value: ['a', 'b'] }, 'a | b'],
])('%s', (_, column, row, shows) => expect(look('none', row, column)).toBe(shows))

test('a secure setting hides its value until it is asked for', () => {
  const secret = { is_secure: true, value: 'x', ...meta }
  expect(look('setting-value', secret)).toBe('{Show the value}')
  vi.spyOn(table, 'secureValue').mockReturnValue('s3cret')
  expect(look('setting-value', secret)).toBe('s3cret')
})

test("a page's own drawing goes before the kind, which still gives the cell its class", () => {
  const cell = draw('remove-item', { value: '<i>' }, { render: (value: unknown) => html`<b>${value}</b>` })
  expect([cell.className, cell.innerHTML]).toEqual(['text-center contains-button', '<span><b>&lt;i&gt;</b></span>'])
})
