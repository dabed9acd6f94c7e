import { textOf } from '#libs/values'
import { valueAt, type Row } from '../format/row'

/** The record to remove stands under the name of its kind, or in `item`. */
export interface RemoveRequest {
  item?: Row
  queue?: unknown
  event?: unknown
  storages?: unknown
  template?: Row
  tag?: Row
}

export interface RemoveQuestion {
  before: string
  name: string
  /** The name is one that people copy: shown as code. */
  isCode?: boolean
  after: string
}

const ASK = 'Are you sure you want to delete'

const personOf = ({ firstname, lastname }: Row) => [firstname, lastname].map(textOf).filter(Boolean).join(' ')

export function removeQuestion({ item = {}, queue, event, storages, template, tag }: RemoveRequest): RemoveQuestion {
  if (queue) {
    const title = textOf(valueAt(item, 'metadata.queue_title'))
    const name = title || `${textOf(item.service)}.${textOf(item.request)}`
    return { before: `${ASK}: \u00a0`, name, isCode: true, after: '?' }
  }
  if (event) return { before: `${ASK} the event from `, name: textOf(item.storage), after: '?' }
  if (storages) {
    const after = '? Be aware that all data in this storage will be deleted permanently.'
    return { before: `${ASK} `, name: textOf(item.name), isCode: true, after }
  }
  const named = template ?? tag
  if (named) return { before: `${ASK} `, name: textOf(named.name), after: '?' }
  return { before: `${ASK}: `, name: textOf(item.label || item.title || item.name) || personOf(item), after: '?' }
}
