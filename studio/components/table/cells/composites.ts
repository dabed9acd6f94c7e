import { firstLetters } from '#libs/letters'
import { addressName } from '#core/blueprints/short-ids'
import { isFurtherPress } from '#core/keys-and-pointer/second-press'
import { textOf } from '#libs/values'
import { AppWindow, ChartNoAxesColumn, Database, Eye, RotateCcw, Shield, Table2 } from '@lucide/vue'
import { h, type Component } from 'vue'
import { address } from '../../format/address'
import { getCountryCodeFromLanguage, getLanguageName } from '../../format/languages'
import { listOf, numberOf, valueAt, type Row } from '../../format/row'
import { getMatchedEndpoint, getSettingValue } from '../../format/texts'
import { getRunningTime } from '../../format/times'
import { blueprintContribution, maskEmail, userBadgeStyle, userDisplayName, userGroup } from '../../format/users'
import CountryFlag from '../../page/CountryFlag.vue'
import BarSparkline from './BarSparkline.vue'
import type { Cell, CellTable, DrawCell } from './cell'
import { badge, button, code, icon, iconLink, kindStyle, link, marked, onPlainClick, small } from './draw'
import { blockPage } from './links'
import ProgressLoader from './ProgressLoader.vue'
import { relativeTime } from './values'

const rowOf = (value: unknown): Row => (typeof value === 'object' && value !== null ? (value as Row) : {})
const rowsOf = (value: unknown): Row[] => listOf(value).map(rowOf)
const nameOf = (person: Row): string => `${textOf(person.firstname)} ${textOf(person.lastname)}`.trim()
const distinct = (row: Row, path: string): number => new Set(listOf(valueAt(row, path))).size

const blueprintPage = ({ row, guid }: Cell) => address`/blueprints/view/${addressName(row.short_id, guid)}`

/** The second press of a double click would take the filter back, or hit the tag of a row that has moved up. */
const filterByTag = (tag: Row, table: CellTable) =>
  onPlainClick((press) => void (isFurtherPress(press) || table.selectblueprintTag(tag)))

const tagButton = (tag: Row, { table }: Cell) =>
  h(
    'button',
    {
      type: 'button',
      class: 'tag',
      style: kindStyle(tag.color),
      title: 'Filter blueprints with this tag',
      onClick: filterByTag(tag, table),
    },
    [h('span', { class: 'dot' }), h('span', { class: 'cut' }, textOf(tag.name).toLowerCase())],
  )

const COUNTS: readonly { path: string; shape: Component; title: string }[] = [
  { path: 'info.fields', shape: Table2, title: 'Fields used' },
  { path: 'info.storages', shape: Database, title: 'Storages used' },
  { path: 'info.urls', shape: AppWindow, title: 'Pages' },
]

const languageBadge = (language: unknown) =>
  h(
    'span',
    { class: ['badge language-badge', `language-${textOf(language).toLowerCase()}`], title: getLanguageName(language) },
    [h(CountryFlag, { countryCode: getCountryCodeFromLanguage(language) }), textOf(language).toUpperCase()],
  )

/** The limits for four bars. The more bars are in a warm colour, the slower it was. */
const SLOWNESS = [100, 500, 1000, 50_000]

export function slownessBars(running: unknown) {
  const color = (limit: number, at: number) => {
    if (typeof running !== 'number') return 'var(--bad-solid)'
    if (running >= limit) return 'var(--warn-solid)'
    return at === 0 ? 'var(--ok-solid)' : 'var(--text-off)'
  }
  const bars = SLOWNESS.map((limit, at) =>
    h('rect', { x: 5 + 20 * at, y: 6, width: 16, height: 8, rx: 2, fill: color(limit, at) }),
  )
  return h('svg', { class: 'slowness', width: 85, height: 20, 'aria-hidden': true }, bars)
}

/** Cells of several lines or parts. */
export const composites = {
  'deploy-title': (cell) => {
    const { row } = cell
    if (row.type === 'blueprint') {
      const page = address`/blueprints/view/${addressName(row.blueprint_short_id, textOf(row.blueprint_guid))}`
      return link(cell, page, textOf(row.blueprint_title))
    }
    if (row.type !== 'remove-component' && row.type !== 'update-component') return '---'
    const page = address`/components/edit/${row.component_guid}`
    return [link(cell, page, textOf(row.component_name)), small(textOf(row.component_file_hash))]
  },
  'deploy-by': ({ row }) => {
    const user = rowOf(row.user)
    const [first, last] = [textOf(user.firstname), textOf(user.lastname)]
    const initials = last ? firstLetters(first) + firstLetters(last) : firstLetters(first, 2)
    return first || last ? [h('span', { class: 'avatar' }, initials), ` ${nameOf(user)}`] : null
  },
  'endpoints-name': (cell) => [
    link(cell, blockPage(cell), [
      textOf(cell.row.event),
      ' ',
      h('span', { class: 'row-note' }, textOf(cell.row.type).split('_').at(-1)),
    ]),
  ],
  'pages-title': (cell) => {
    const title = textOf(cell.row.event) || 'N/A'
    const blueprint = textOf(cell.row.blueprint_title)
    return h('div', { class: 'half', title }, [
      link(cell, blockPage(cell), title, { newWindow: true }),
      h('small', { class: 'row-note cut', style: { opacity: blueprint ? 1 : 0.5 } }, blueprint || 'N/A'),
    ])
  },
  'storages-name': (cell) => {
    const isProtected = valueAt(cell.row, 'options.protect_developer_read') === true
    const title = 'Protected from developer read'
    return [
      link(cell, address`/storages/${cell.guid}`, textOf(cell.row.name) || cell.guid, { class: 'row-title is-inline' }),
      isProtected && h('span', { title, role: 'img', 'aria-label': title }, [' ', icon(Shield)]),
    ]
  },
  'users-name': (cell) => [
    link(cell, address`/users/view/${cell.guid}`, maskEmail(userDisplayName(cell.row))),
    small([
      `${maskEmail(cell.row.username)} `,
      // The colours of the groups are too dark for small text on a dark page.
      h('span', { class: 'badge', style: userBadgeStyle(cell.row) }, [
        h('span', { class: 'lighter' }, userGroup(cell.row)),
      ]),
    ]),
  ],
  'users-actions': (cell) => [
    iconLink(cell, address`/user/details/${cell.guid}`, ChartNoAxesColumn, 'User activity'),
    button(RotateCcw, 'Reset login attempts', () => cell.table.openResetModal(cell.row)),
  ],
  'blueprint-title': (cell) => {
    const { row, table } = cell
    const endpoint = getMatchedEndpoint(row, table.typed())
    const author = nameOf(rowOf(valueAt(row, 'last_modified.created_by.user'))) || nameOf(rowOf(row.created_by)) || '--'
    const look = { class: ['row-title is-inline', { 'api-matched': endpoint }] }
    return [
      link(cell, blueprintPage(cell), marked(cell, textOf(row.title)), look),
      endpoint && ` (api: ${endpoint}) `,
      small(author),
    ]
  },
  'blueprint-row': (cell) => {
    const { row, table } = cell
    const endpoint = getMatchedEndpoint(row, table.typed())
    const title = marked(cell, textOf(row.title) || '- No title -')
    const counts = COUNTS.map((count) => ({ ...count, number: distinct(row, count.path) }))
    const contributions = blueprintContribution(row)
    const activity = table.rowActivityValues(row)
    return h('div', { class: 'row' }, [
      h('div', { class: 'grow' }, [
        link(cell, blueprintPage(cell), title, { class: ['row-title', { 'api-matched': endpoint }] }),
        h('div', { class: 'row-meta' }, [
          counts.map(({ number, shape, title }) => number > 0 && h('span', { title }, [icon(shape), number])),
          contributions.length > 0 && h('span', contributions.join(' · ')),
          rowsOf(row.tags).map((tag) => tagButton(tag, cell)),
        ]),
      ]),
      activity.length > 0 && h(BarSparkline, { values: activity, label: table.rowActivityLabel(row) }),
    ])
  },
  'blueprint-tags': ({ value, table }) =>
    rowsOf(value).map((tag) => {
      const name = textOf(tag.name).toLowerCase()
      const props = {
        type: 'button',
        class: 'tag-code',
        style: kindStyle(tag.color),
        onClick: filterByTag(tag, table),
      } as const
      return h('button', props, [code(name)])
    }),
  'setting-title': (cell) => [
    link(cell, address`/settings/edit/${cell.guid}`, marked(cell, textOf(cell.row.label))),
    small(textOf(cell.row.description)),
  ],
  'setting-value': ({ row, guid, table }) => {
    if (row.is_secure === true) {
      const value = table.secureValue(guid)
      return value === undefined ? button(Eye, 'Show the value', () => table.showSecureSettingValue(guid)) : code(value)
    }
    if (row.value === 'true') return badge('true', 'ok')
    if (row.value === 'false') return badge('false', 'bad')
    const value = textOf(row.value)
    return value ? h('code', { class: 'cut', title: value }, getSettingValue(value)) : null
  },
  'translations-count': ({ row }) => {
    const translations = numberOf(row.count) > 1 ? rowsOf(row.translations) : [row]
    return h(
      'span',
      { class: 'badges' },
      translations.map(({ language }) => languageBadge(language)),
    )
  },
  'queue-running-since': ({ row }) => [
    h(ProgressLoader, { width: 100, autoIncrement: true, startTime: numberOf(row.run_on) || undefined }),
    relativeTime(row.run_on),
  ],
  'queue-took': ({ row }) => [getRunningTime(row.running_time), slownessBars(row.running_time)],
} satisfies Record<string, DrawCell>
