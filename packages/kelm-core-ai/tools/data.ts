import { isObject } from '#libs/values'
import { count, fields, flag, guid, needed, oneOf, text, texts, textOrNumber } from '../arguments'
import { ClusterError } from '../cluster/client'
import { answerTo, countedHere, type Reply } from '../data/answer'
import { historyTold, type Revision } from '../data/history'
import { understood } from '../data/question'
import { LISTED, SYSTEM } from '../data/resources'
import { flat, told } from '../data/told'
import { Refusal } from '../refusals'
import { defineTool } from '../tool'
import type { Cluster } from '../workshop'

const SEARCH = {
  filter: fields('Values that fields have to have exactly, as {"status": "returned", "country": ["NL", "BE"]}.'),
  range: fields('Bounds by field, as {"_meta.created": {"gte": "2026-03-01", "lt": "2026-04-01"}}: gte, gt, lte, lt.'),
  exists: texts('Fields that have to be set.'),
  since: textOrNumber('Only what was made since then: a day, a time or unix seconds.'),
  query: text('Whole words that have to be in it.'),
  sort: fields('{"field": "total", "order": "desc"}. Left out, the newest first.'),
  limit: count('How many records at most; 100 when left out, and none beside `aggs`.'),
}
const GROUPS = {
  aggs: fields(
    'What the cluster counts, by names of your choice: {"by_status": {"terms": {"field": "status", "size": 10}, "aggs": {"spent": {"sum": {"field": "total"}}}}}. A date_histogram takes `calendar_interval`: minute, hour, day, week, month or year. Others: sum, avg, min, max, value_count, cardinality.',
  ),
  time_zone: text('Where the days begin, as "Europe/Amsterdam"; UTC when left out.'),
}
const INCLUDE_REMOVED = flag('Counts what was removed or has expired, too.')

interface StorageRecord {
  name: string
  doc_count?: number
  fields?: { name: string; type: string }[]
}
async function readStorage(cluster: Cluster, name: string): Promise<StorageRecord> {
  const ask = (body: object) => cluster.read<StorageRecord[]>('POST', '_system/storages/search', { body })
  const [storage] = await ask({ bool: { filter: [{ term: { 'name.keyword': name } }] }, limit: 1 })
  if (storage) return storage
  const all = await ask({ fields: ['name'], limit: 200 })
  throw new Refusal(`There is no storage called "${name}".`, { storages: all.map((one) => one.name) })
}

export const dataTools = [
  defineTool({
    name: 'storage_info',
    description: 'Tells how many documents a storage holds, and which fields they have.',
    args: { name: needed(text('The storage.')) },
    async run({ name }, { cluster }) {
      const { doc_count = 0, fields: known = [] } = await readStorage(cluster, name)
      return { name, live: { doc_count }, fields: known.map((field) => ({ name: field.name, type: field.type })) }
    },
  }),
  defineTool({
    name: 'storage_query',
    description:
      'Finds documents of a storage, and has the cluster count, sum and group them with `aggs`. `total` is how many there are in all. `storage_info` tells the fields.',
    args: {
      storage: needed(text('The storage.')),
      ...SEARCH,
      ...GROUPS,
      strict: flag('False: fields that no document has are no mistake.'),
      include_removed: INCLUDE_REMOVED,
    },
    async run({ strict = true, ...question }, { cluster }) {
      const { storage } = question
      const { fields: known } = await readStorage(cluster, storage)
      const types = new Map(known?.map(({ name, type }) => [name, type]))
      const path = `_system/storages/${encodeURIComponent(storage)}/documents/search`
      const asked = await answerTo(cluster, path, question, { types, areAll: strict && known !== undefined })
      if (!asked.isCounted) throw new Refusal('This cluster finds documents, but is too old to group them.')
      const masked = { unlock: "A Cluster Admin can remove the protection on the storage's page." }
      return { storage, ...asked.answer, ...(asked.isMasked && { masked }) }
    },
  }),
  defineTool({
    name: 'storage_revisions',
    description: 'Tells who changed a document of a storage, when and how, the newest change first.',
    args: {
      storage: needed(text('The storage.')),
      guid: needed(guid('The document, by its `_meta.guid`.')),
      limit: count('How many changes at most; 100 when left out.'),
      strict: flag('False: a document that is not there has an empty history.'),
      include_removed: INCLUDE_REMOVED,
    },
    async run({ storage, guid: document, limit = 100, strict = true, include_removed }, { cluster }) {
      const path = `_system/storages/${encodeURIComponent(storage)}/documents/${document}/revisions`
      const all = await cluster
        .read<Revision[]>('GET', path, { query: { include_removed: include_removed ? 1 : undefined } })
        .catch((error: unknown) => {
          if (!strict && error instanceof ClusterError && error.code === 'DOCUMENT_NOT_FOUND') return []
          throw error
        })
      return { storage, total: all.length, revisions: await historyTold(cluster, all.slice(0, limit)) }
    },
  }),
  defineTool({
    name: 'system_query',
    description:
      "Counts the cluster's own records, as `storage_query` does with documents: requests to its API, its log, its queue, and what was done to blueprints.",
    args: { resource: needed(oneOf(Object.keys(SYSTEM), 'What is counted.')), ...SEARCH, ...GROUPS },
    async run(question, { cluster }) {
      const { resource } = question
      const { path, texts: names } = SYSTEM[resource]!
      const types = new Map(names.split(' ').map((name) => [name, 'text']))
      const search = `${path}/search`
      const { answer, isCounted } = await answerTo(cluster, search, question, { types, areAll: false })
      return { resource, ...answer, ...(!isCounted && (await countedHere(cluster, search, answer))) }
    },
  }),
  defineTool({
    name: 'cluster_query',
    description: 'Looks records of the cluster up, such as its users, blueprints, settings or requests.',
    args: {
      resource: needed(oneOf(Object.keys(LISTED), 'What is looked up.')),
      filter: SEARCH.filter,
      query: SEARCH.query,
      sort: SEARCH.sort,
      limit: count('How many records at most; 100 when left out.'),
    },
    async run({ resource, ...question }, { cluster }) {
      const { body } = understood(question, { types: new Map(), areAll: false })
      const { hits, results } = await cluster.read<Reply>('POST', `${LISTED[resource]}/search`, {
        body,
        expects: 'hits',
      })
      return { resource, total: hits, results: results.filter(isObject).map((record) => flat(told(record) as object)) }
    },
  }),
]
