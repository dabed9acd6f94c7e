/*
 * Derives four lists of search terms from the blocks on the canvas and keeps them in the
 * blueprint's `info`. Each call works the lists out afresh and sends a request only where they
 * differ from what the blueprint already holds. The cluster's answer then replaces the blueprint
 * in the shared state, so the next comparison runs against it.
 */
import { Logger } from '#core/logger'
import { isObject, messageOf } from '#libs/values'
import type { Foundation } from '../foundation'
import type { ActionRecord, BlueprintRecord } from '../model/records'

export type BlueprintInfo = Readonly<Record<'urls' | 'fields' | 'events' | 'storages', readonly string[]>>

const ENDPOINT = /^on_startup_register_uri_(?:file|get|post|put|patch|delete)$/

const log = new Logger('BlueprintView')

/**
 * Sorted and without duplicates, as the lists are later compared as text: `['b', '', null, 'a',
 * 'b']` gives `['a', 'b']`, whatever order the blocks come in.
 */
const listed = (values: Iterable<unknown>): string[] =>
  [...new Set(values)].filter((value): value is string => typeof value === 'string' && value !== '').sort()

/** What the lists of blueprints can be searched for. */
export function infoOf(blocks: Iterable<ActionRecord>): BlueprintInfo {
  const all = [...blocks]
  return {
    urls: listed(all.filter(({ type }) => type === 'uicomponent_page').map(({ event }) => event)),
    fields: listed(all.flatMap(({ bp_fields }) => (bp_fields ?? []).map((entry) => entry?.field))),
    events: listed(all.filter(({ type }) => ENDPOINT.test(type)).map(({ event }) => event)),
    storages: listed(all.flatMap(({ storages }) => storages ?? [])),
  }
}

const LISTS = ['urls', 'fields', 'events', 'storages'] as const

/**
 * A missing list counts as empty, so a blueprint without `info` and without matching blocks causes
 * no write.
 */
const isNews = (info: BlueprintInfo, stored: unknown): boolean =>
  LISTS.some((key) => JSON.stringify(info[key]) !== JSON.stringify((isObject(stored) && stored[key]) || []))

type InfoOptions = Pick<Foundation, 'blocks' | 'cluster' | 'state' | 'isReadOnly'>

/** Keeps the blueprint's summary. What couldn't be written is written the next time. */
export const createBlueprintInfo = ({ blocks, cluster, state, isReadOnly }: InfoOptions) =>
  async function updateBlueprint(): Promise<void> {
    const { blueprint } = state
    const value = infoOf(blocks.records.values())
    if (isReadOnly.value || !blueprint || !isNews(value, blueprint.info)) return
    // Taken before the request: if another blueprint is open when the answer comes, the answer is
    // dropped.
    const { guid } = blueprint._meta
    try {
      const body = [{ type: 'set.field', key: 'info', value }]
      const answer = await cluster.request('PUT', `blueprints/apply/${encodeURIComponent(guid)}`, { body })
      if (!isObject(answer) || state.blueprint?._meta.guid !== guid) return
      state.blueprint = { tags: [], ...answer } as unknown as BlueprintRecord
    } catch (error) {
      log.warn("Could not write the blueprint's summary:", messageOf(error))
    }
  }
