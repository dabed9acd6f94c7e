import { methodOf, pathOf } from '../../model/endpoints'
import type { ActionRecord } from '../../model/records'

/** Blocks of one type that stop when their blueprint is switched off. */
export interface StoppingEvents {
  readonly label: string
  readonly count: number
  /** Storage events are grouped by what happens to a document. All other blocks are in one part. */
  readonly parts: readonly { readonly title?: string; readonly entries: readonly string[] }[]
}

type Blocks = ReadonlyMap<string, ActionRecord>
type Describe = (block: ActionRecord, blocks: Blocks) => string

const PAGE: Describe = ({ event }) => (event ? `/${event}` : 'Page with no url defined')

const TYPES: Readonly<Record<string, readonly [label: string, describe: Describe]>> = {
  uicomponent_page: ['UI Pages', ({ event }) => (event ? `/${event}` : 'no uri')],
  state_page: ['State Pages', PAGE],
  web_page: ['Web Pages', PAGE],
  web_action: ['Web Actions', ({ event }) => event || 'Action with no name'],
  storage_event: ['storage event', ({ storages }) => storages?.[0] || 'no storage'],
}

const ENDPOINT = /^on_startup_register_uri_(file|get|post|put|patch|delete)$/

function addressOf(block: ActionRecord, blocks: Blocks): string {
  const path = pathOf(block, blocks)
  return path ? `/${path}` : 'no uri'
}

function kindOf(type: string): readonly [label: string, describe: Describe] {
  if (ENDPOINT.test(type)) return [`API ${methodOf(type)}`, addressOf]
  return TYPES[type] ?? [type.replaceAll('_', ' '), () => '']
}

/** The group of a storage event: "document_saved" belongs to "saved". */
const partOf = ({ type, event }: ActionRecord) =>
  type === 'storage_event' ? event?.slice(event.lastIndexOf('_') + 1) : undefined

function groupsOf<Key>(blocks: readonly ActionRecord[], keyOf: (block: ActionRecord) => Key) {
  const groups = new Map<Key, ActionRecord[]>()
  for (const block of blocks) groups.set(keyOf(block), [...(groups.get(keyOf(block)) ?? []), block])
  return [...groups]
}

export function stoppingEvents(blocks: Blocks, types: readonly string[]): StoppingEvents[] {
  const starting = [...blocks.values()].filter(({ type }) => types.includes(type))
  return groupsOf(starting, ({ type }) => type).map(([type, found]) => {
    const [label, describe] = kindOf(type)
    const parts = groupsOf(found, partOf).map(([title, inPart]) => ({
      title,
      entries: inPart.map((block) => describe(block, blocks)).filter(Boolean),
    }))
    return { label, count: found.length, parts }
  })
}
