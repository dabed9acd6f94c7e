import { listOf } from './values'

/** A summary of its blocks, kept with a blueprint: what the lists of blueprints can be searched for. */
export type BlueprintInfo = Readonly<Record<'urls' | 'fields' | 'events' | 'storages', readonly string[]>>

interface InfoBlock {
  readonly type?: unknown
  readonly event?: unknown
  readonly bp_fields?: unknown
  readonly storages?: unknown
}

const ENDPOINT = /^on_startup_register_uri_(?:file|get|post|put|patch|delete)$/
const LISTS = ['urls', 'fields', 'events', 'storages'] as const

const listed = (values: Iterable<unknown>): string[] =>
  [...new Set(values)].filter((value): value is string => typeof value === 'string' && value !== '').sort()

export function infoOf(blocks: Iterable<InfoBlock>): BlueprintInfo {
  const all = [...blocks]
  return {
    urls: listed(all.filter(({ type }) => type === 'uicomponent_page').map(({ event }) => event)),
    fields: listed(all.flatMap(({ bp_fields }) => listOf(bp_fields).map((entry) => (entry as InfoField)?.field))),
    events: listed(all.filter(({ type }) => ENDPOINT.test(String(type))).map(({ event }) => event)),
    storages: listed(all.flatMap(({ storages }) => listOf(storages))),
  }
}

type InfoField = { field?: unknown } | null | undefined

/** Whether the stored summary says something else. */
export const isNewInfo = (info: BlueprintInfo, stored: unknown): boolean =>
  LISTS.some((key) => JSON.stringify(info[key]) !== JSON.stringify((stored as BlueprintInfo | null)?.[key] ?? []))
