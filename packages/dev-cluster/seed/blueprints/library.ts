import type { BlockFields, BlockType, Blueprint, Tag } from '../../blueprints/records'
import type { Cluster } from '../../cluster'
import { keyPins, type CacheKey, type Field } from '../../resources/blueprint-library'
import { PROVIDER } from '../../resources/oauth'
import type { Storage } from '../../resources/storages'
import { DAY, type Stored } from '../../store'
import { countAtFirst } from '../documents'
import { seedTemplates } from '../templates'
import { COMPONENT_TYPES } from './component-types'
import type { FieldRef, Library } from './generator'
import { indexed, pinsIn } from './notation'
import { LOGIC_TYPES } from './types'

const TAGS = {
  orders: 'value',
  api: 'connection',
  mail: 'template',
  stock: 'storage',
  portal: 'uicomponent',
  finance: 'number',
  nightly: 'date',
  experiments: 'query',
  archive: 'comment_chat',
}

const FIELDS = `
number, customer, status, country, currency, email, phone, street, city, postcode, note, carrier, tracking, sku, name,
brand, language, total:number, quantity:number, stock:number, weight:float, price:float, discount:float, tax:float,
paid:condition, urgent:condition, returned:condition, ordered_at:date, shipped_at:date, due_at:date, paid_at:date,
lines:array, labels:array, address:object, address.city, invoice:object, invoice.number, label:file, photo:file,
place:geo_point, amount`

const PROTECTED = { protect_developer_read: true }
const MEGABYTE = 1024 * 1024
/** The last one is no longer used by anything. */
const STORAGES: readonly [name: string, more?: object][] = [
  ['orders'],
  ['order_lines'],
  ['customers', { options: { revisions: true, revisions_expiry_time: '8 years', ...PROTECTED } }],
  ['products', { options: { revisions: true, elasticsearch_enabled: true } }],
  ['stock'],
  ['invoices', { options: { revisions: true, revisions_expiry_time: '6 years' } }],
  ['returns'],
  ['parcels'],
  ['suppliers'],
  ['scans', { options: { time_series: true } }],
  ['price_rules'],
  ['carts'],
  ['users', { options: { system: true, hard_delete: true } }],
  ['old_catalogue', { options: undefined }],
]

const KEYS = {
  'shop:open': 5_204,
  'stock:{sku:value}': 48_112,
  'order:{id:number}:total': 17_400,
  'rates:eur': 310,
  'catalogue:menu': 9_002,
  'portal:news': 1_120,
  'mail:footer': 640,
  'carrier:token': 77,
  'import:running': 0,
}

/** Seeds tags, fields, block types and whatever else pickers offer. Answers the parts that blueprints are made of. */
export function seedLibrary(
  cluster: Cluster,
): Omit<Library, 'functions' | 'targets'> & { tags: Map<string, Stored<Tag>> } {
  const { store, origins } = cluster
  const created = store.ago(300 * DAY)
  const tags = store.collection<Tag>('blueprinttags')
  const tagged = Object.entries(TAGS).map(([name, color]) => [name, tags.seed({ name, color }, { created })] as const)

  const fields = store.collection<Field>('blueprintfields')
  const refs = pinsIn(FIELDS).map(({ id, type }): [string, FieldRef] => {
    const known = { field: id, type: type === id ? 'value' : type, primary_field: id.split('.')[0]! }
    const subtype = type === 'array' ? { type_subtype: 'object', sub_type: 'object' } : {}
    const { _meta } = fields.seed({ ...known, ...subtype }, { created })
    return [id, { field: id, type: known.type, guid: _meta.guid }]
  })

  const storages = store.collection<Storage>('storages')
  const random = store.random('storages')
  for (const [i, [name, more]] of STORAGES.entries()) {
    const doc_count = countAtFirst(name)
    const statistics = {
      doc_size_in_bytes: doc_count * random.int(400, 2_400),
      memory_total_in_bytes: random.int(1, 40) * MEGABYTE,
      cache_hit_count: doc_count * 3,
      cache_miss_count: random.int(0, doc_count),
      active_shards: 1,
    }
    const storage = { name, dynamic: name !== 'scans', options: {}, doc_count, ...statistics, ...more }
    storages.seed(storage, { created: created + i * 19 * DAY })
  }
  const keys = store.collection<CacheKey>('redis_keys')
  for (const [key, cache_hit_count] of Object.entries(KEYS)) {
    keys.seed({ key, cache_hit_count, pins: keyPins(key) }, { created })
  }

  const [portal] = seedTemplates(cluster)
  const types = store.collection<BlockType>('blueprintactiontypes')
  const provider = { authorize_endpoint: `${origins.cluster}${PROVIDER}` }
  for (const type of [...LOGIC_TYPES, ...COMPONENT_TYPES]) {
    const own = type.type.includes('_custom_order_card') ? { template_guid: portal!._meta.guid } : {}
    const oauth = type.oauth ? { oauth: { ...type.oauth, ...provider } } : {}
    types.seed(indexed({ ...type, ...own, ...oauth }), { created })
  }

  return {
    tags: new Map(tagged),
    types: new Map(types.all().map((type) => [type.type, type])),
    fields: new Map(refs),
  }
}

/** The summary that the studio writes after a save. */
export function infoOf(blocks: readonly BlockFields[]): Required<Blueprint>['info'] {
  const listed = (values: unknown[]) => [...new Set(values.filter(Boolean).map(String))].toSorted()
  const events = (isIt: (type: string) => boolean) => listed(blocks.map(({ type = '', event }) => isIt(type) && event))
  return {
    urls: events((type) => type === 'uicomponent_page'),
    events: events((type) => type.startsWith('on_startup_register_uri_')),
    fields: listed(blocks.flatMap(({ bp_fields = [] }) => (bp_fields as FieldRef[]).map(({ field }) => field))),
    storages: listed(blocks.flatMap(({ storages = [] }) => storages)),
  }
}
