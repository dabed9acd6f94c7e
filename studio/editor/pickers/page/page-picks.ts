import { PAGE_TYPES } from '#core/blueprints/page-types'
import { isObject, textOf } from '#libs/values'
import { AppWindow, Globe } from '@lucide/vue'
import type { Component } from 'vue'
import { readFound } from '../callers/find-blocks'
import type { ActionRecord } from '../../model/records'
import type { Pick } from '../choice/pick'

/** A reference to the block behind a page or an endpoint. */
export interface PageRef {
  readonly action_guid: string
  readonly event: string
  readonly blueprint_guid: string
}

/** The differences between choosing a page and choosing an endpoint. */
export interface PageKind {
  readonly field: 'page' | 'api'
  readonly heading: string
  readonly placeholder: string
  readonly icon: Component
  readonly types: readonly string[]
  /** The fields in which the text is searched. */
  readonly fields: readonly string[]
  /** The text when there is nothing to choose from, and nothing is typed. */
  readonly nothing: string
  /** Whether the current choice is read anew and always shown, and not only until something is typed. */
  readonly followsChosen?: true
  describe(block: ActionRecord, isChosen: boolean): string
}

export const PAGE_KINDS: Readonly<Record<string, PageKind>> = {
  page: {
    field: 'page',
    heading: 'Select page',
    placeholder: 'Type page identifier',
    icon: AppWindow,
    types: PAGE_TYPES,
    fields: ['event', 'l10n.url'],
    nothing: 'Please enter a search term.',
    followsChosen: true,
    describe: ({ active }) => (active ? 'Active' : 'Inactive'),
  },
  api: {
    field: 'api',
    heading: 'Select API',
    placeholder: 'Type API identifier',
    icon: Globe,
    types: ['on_startup_register_uri_put', 'on_startup_register_uri_post'],
    fields: ['event'],
    nothing:
      'No APIs found within this cluster, please create a PUT or POST API Endpoint before trying to use this in a form.',
    describe: ({ description }, isChosen) =>
      isChosen ? 'Currently used API' : textOf(description) || 'No description',
  },
}

export function refOf(value: unknown): PageRef | undefined {
  if (!isObject(value) || !textOf(value.action_guid)) return undefined
  const [action_guid, event, blueprint_guid] = ['action_guid', 'event', 'blueprint_guid'].map((key) =>
    textOf(value[key]),
  )
  return { action_guid: action_guid!, event: event!, blueprint_guid: blueprint_guid! }
}

/** Reads a page with the address that is in use. A page that was never saved has only the one in its draft. */
export const readPage = (row: unknown): ActionRecord[] =>
  readFound(row).map((block) => ({ ...block, event: (isObject(row) && textOf(row.event)) || block.event }))

/** A page as it was when it was chosen. */
export const pageOf = ({ types }: PageKind, { action_guid, event, blueprint_guid }: PageRef): ActionRecord => ({
  _meta: { guid: action_guid },
  type: types[0]!,
  in_pins: [],
  out_pins: [],
  event,
  blueprint_guid,
})

/** Fields with those of drafts, so that unsaved pages can be chosen too. */
const withDrafts = (fields: readonly string[]) => fields.flatMap((field) => [field, `unsaved.${field}`])

export function searchBody({ types, fields }: PageKind, text: string, without?: string) {
  const query = text.toLowerCase()
  const words = { fields: withDrafts(fields) }
  const named = withDrafts(['event']).map((field) => ({ exists: { field } }))
  return {
    limit: 50,
    bool: {
      minimum_should_match: 1,
      // Conditions stand in `filter`, so that only the text decides the order.
      filter: [{ terms: { 'type.keyword': types } }, { bool: { minimum_should_match: 1, should: named } }],
      must_not: without ? [{ term: { '_meta.guid.keyword': { value: without } } }] : [],
      should: [query, `${query}*`].map((text) => ({ simple_query_string: { query: text, ...words } })),
    },
  }
}

export interface FoundPages {
  /** The current choice, which leads the list. */
  readonly chosen?: ActionRecord
  readonly others: readonly ActionRecord[]
}

/** Rows to choose a page from. Choosing the current one again removes it. */
export function pagePicks(
  kind: PageKind,
  { chosen, others }: FoundPages,
  current: string | undefined,
  look: (block: ActionRecord) => Partial<Pick>,
  choose: (ref: PageRef | undefined) => unknown,
): Pick[] {
  return [chosen ?? [], others].flat().map((block): Pick => {
    const { _meta, event = '', blueprint_guid = '', blueprint_title } = block
    const isChosen = _meta.guid === current
    return {
      key: _meta.guid,
      icon: kind.icon,
      name: event,
      note: textOf(blueprint_title),
      ...look(block),
      text: kind.describe(block, isChosen),
      choose: () => choose(isChosen ? undefined : { action_guid: _meta.guid, event, blueprint_guid }),
      ...(isChosen && { kind: 'held' as const, isChosen, verb: 'clear' }),
    }
  })
}
