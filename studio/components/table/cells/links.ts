import { blockInAddress } from '#core/blueprints/short-ids'
import { textOf } from '#libs/values'
import { Eye, Pencil, Undo2 } from '@lucide/vue'
import type { Component } from 'vue'
import { address } from '../../format/address'
import { valueAt, type Row } from '../../format/row'
import { formatApiUri, typingKeyReplacer } from '../../format/texts'
import type { Cell, DrawCell } from './cell'
import { iconLink, link, marked } from './draw'

/** The address of a block in its blueprint. */
export const blockPage = ({ row, guid }: Cell) => address`/blueprints/view/${row.blueprint_guid}?action_guid=${guid}`
const revisionsPage = ({ guid }: Cell) => address`/templates/revisions/${guid}`
const requestPage = ({ guid }: Cell) => address`/apihistory/details/${guid}`
const filesPage = ({ guid }: Cell) => address`/templates/${guid}/files`
const translationPage = ({ guid }: Cell) => address`/translations/edit/${guid}`

const opensBlock =
  (text: (row: Row, guid: string) => string): DrawCell =>
  (cell) =>
    link(cell, blockPage(cell), text(cell.row, cell.guid), { newWindow: true })

const opens =
  (page: (cell: Cell) => string, text: (row: Row) => string): DrawCell =>
  (cell) =>
    link(cell, page(cell), text(cell.row))

const opensByIcon =
  (page: (cell: Cell) => string, shape: Component, label: string, newWindow = false): DrawCell =>
  (cell) =>
    iconLink(cell, page(cell), shape, label, newWindow)

const LONGEST_MESSAGE = 70

/** Cells that lead to another page. */
export const links = {
  'audited-request-guid': (cell) => {
    const guid = textOf(cell.row.action_guid)
    const page = address`/blueprints/view/${cell.row.blueprint_guid}?a=${blockInAddress(guid)}`
    return link(cell, page, guid.slice(0, 6), { newWindow: true })
  },
  'action-type-link': opensBlock((row, guid) => textOf(row.type) || guid),
  'storage-event-blueprint': opensBlock((row) => textOf(row.blueprint_title) || textOf(row.type) || '-'),
  'modals-name': opensBlock((row) => textOf(row.event) || 'No name given'),
  'apihistory-uri': (cell) =>
    link(cell, requestPage(cell), formatApiUri(cell.row.uri), { newWindow: true, title: textOf(cell.row.uri) }),
  'apihistory-details': opensByIcon(requestPage, Eye, 'Details', true),
  'components-name': opens(
    ({ guid }) => address`/components/edit/${guid}`,
    (row) => textOf(row.name) || '- No name given',
  ),
  'redis-key-name': opens(
    // An address can't hold "." or ".." by themselves; blanks around a key don't count.
    ({ row }) => address`/redis/keys/${textOf(row.key).replace(/^\.\.?$/, '$& ')}`,
    (row) => typingKeyReplacer(row.key),
  ),
  'templates-name': (cell) => link(cell, filesPage(cell), marked(cell, textOf(cell.row.name))),
  // Old templates have no type.
  'templates-type': (cell) =>
    cell.row.type ? link(cell, filesPage(cell), marked(cell, textOf(cell.row.type).toUpperCase())) : null,
  'templates-edit-settings': (cell) =>
    link(cell, address`/templates/${cell.guid}`, 'Edit settings', { class: 'dt-columns-btn btn btn-small' }),
  'templates-revisions': opensByIcon(revisionsPage, Undo2, 'Revisions'),
  'blueprintfields-name': opens(
    ({ guid }) => address`/bpfields/${guid}`,
    (row) => textOf(row.field),
  ),
  'systemlog-message': opens(
    ({ guid }) => address`/systemlogs/details/${guid}`,
    (row) => `${textOf(row.message).slice(0, LONGEST_MESSAGE)}...`,
  ),
  'setting-edit': opensByIcon(({ guid }) => address`/settings/edit/${guid}`, Pencil, 'Edit'),
  'authentication-groups-edit': opensByIcon(({ guid }) => address`/authentication-groups/${guid}`, Pencil, 'Edit'),
  'usergroups-edit': opensByIcon(({ guid }) => address`/usergroups/${guid}`, Pencil, 'Edit'),
  'translations-key': opens(translationPage, (row) => textOf(row.key)),
  'translations-edit': opensByIcon(translationPage, Pencil, 'Edit'),
  'queue-title': opens(
    ({ guid }) => address`/queue/${guid}`,
    (row) => textOf(valueAt(row, 'metadata.queue_title')) || `${textOf(row.service)}.${textOf(row.request)}`,
  ),
} satisfies Record<string, DrawCell>
