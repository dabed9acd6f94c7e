import { numberOf } from '#components/format/row'
import type { SearchConfig } from '#components/search/query'
import type { TableColumn, TableProps } from '#components/table/types'
import { Format } from '#core/text/format'
import { html } from '#core/text/html'
import { textOf } from '#libs/values'
import { destinationCell, eventCell } from './cells'
import { blockReference, muted } from './fragments'

const METHODS: Readonly<Record<string, string>> = {
  GET: 'info',
  POST: 'ok',
  PUT: 'purple',
  DELETE: 'bad',
  PATCH: 'warn',
}

const none = html``
const node = (width: string): TableColumn => ({
  name: 'node',
  as: 'Node',
  width,
  render: (value) => muted(value) || none,
})
const time = (as: string, width: string): TableColumn => ({
  name: '_meta.created',
  as,
  width,
  render: (seconds) => (numberOf(seconds) ? html`${Format.dateTime(numberOf(seconds))}` : none),
})

const logFields: SearchConfig['fields'] = [
  { name: 'event', label: 'Event name' },
  { name: 'type', alias: 'category', label: 'Event category' },
  { name: 'name', alias: 'who', label: 'Acting user' },
  { name: 'username', label: 'Acting username' },
  { name: 'node', label: 'Node that acted' },
  { name: 'data.action_type', alias: 'action', label: 'Blueprint block type' },
  { name: 'data.action_guid', label: 'Block GUID' },
  { name: 'data.blueprint_guid', alias: 'blueprint', label: 'Blueprint GUID' },
  { name: 'data.host', alias: 'host', label: 'Destination host' },
  { name: 'data.url', alias: 'url', label: 'Request URL' },
  { name: 'data.reason', alias: 'reason', label: 'Why it was blocked' },
  { name: 'data.storage', alias: 'storage', label: 'Storage name' },
  { name: 'data.ip', alias: 'ip', label: 'Client IP' },
  { name: 'data.username', alias: 'subject', label: 'User the event is about' },
  { name: 'data.method', alias: 'method', label: 'Sign-in method' },
  { name: 'data.count', alias: 'count', label: 'Occurrences in the hour', type: 'number' },
  { name: '_meta.created', alias: 'time', label: 'When', type: 'time' },
]

const requestFields: SearchConfig['fields'] = [
  { name: 'host', label: 'Destination host' },
  { name: 'url', label: 'Request URL' },
  { name: 'method', label: 'HTTP method' },
  { name: 'action_type', alias: 'action', label: 'Blueprint block type' },
  { name: 'action_guid', label: 'Block GUID' },
  { name: 'blueprint_guid', alias: 'blueprint', label: 'Blueprint GUID' },
  { name: 'count', label: 'Requests in the hour', type: 'number' },
  { name: 'node', label: 'Node that called' },
  { name: '_meta.created', alias: 'time', label: 'When', type: 'time' },
]

export const auditLog: TableProps = {
  title: 'Audit Logs',
  api: '_system/auditlogs',
  defaultSort: '_meta.created:desc',
  searchConfig: { fields: logFields },
  searchFields: [
    'event^5',
    'name',
    'username',
    'type',
    'node',
    'data.host',
    'data.url',
    'data.reason',
    'data.storage',
    'data.ip',
    'data.username',
    'payload',
  ],
  columns: [
    { name: 'event', as: 'Event', width: '68%', render: (_, entry, host) => eventCell(entry, host) || none },
    node('14%'),
    time('Time', '18%'),
  ],
}

export const auditedRequests: TableProps = {
  title: 'Audit Requests',
  api: '_system/auditrequests',
  // The window's address belongs to the search of the first list.
  tableKey: 'auditrequests',
  defaultSort: '_meta.created:desc',
  searchConfig: { fields: requestFields },
  searchFields: ['method', 'url', 'host', 'action_guid', 'blueprint_guid', 'action_type', 'node'],
  columns: [
    {
      name: 'method',
      as: 'Method',
      width: '8%',
      convert: 'audited-request-method',
      render(value) {
        const method = textOf(value)
        return method ? html`<bdi class="badge ${METHODS[method]}">${method}</bdi>` : none
      },
    },
    { name: 'url', as: 'Destination', width: '44%', render: (_, entry) => destinationCell(entry) || none },
    {
      name: 'action_type',
      as: 'Block',
      width: '16%',
      render: (type, entry, host) => (textOf(type) && blockReference(entry, host)) || none,
    },
    node('12%'),
    time('Hour', '20%'),
  ],
}
