import type { Blueprint, Tag } from '../blueprints/records'
import { ApiError } from '../errors'
import { collection, recordIn, type Resource } from '../routes'
import type { Stored } from '../store'

export interface Field {
  field: string
  type: string
  type_subtype?: string
  /** The same as `type_subtype`, under the name by which older pages read it. */
  sub_type?: string
  primary_field: string
}

export interface CacheKey {
  key: string
  pins: { id: string; type: string }[]
  cache_hit_count: number
}

const PIN_TYPES = new Set(['value', 'number', 'date', 'condition'])

/** The pins for the parts of a cache key, as in "order:{id:number}". Without a type a part is a text. */
export const keyPins = (key: string): CacheKey['pins'] =>
  [...key.matchAll(/\{([^{}:]+)(?::([^{}]+))?\}/g)].map(([, id = '', type = 'value']) => {
    if (!PIN_TYPES.has(type)) throw new ApiError('INVALID_BODY', { fields: ['key'], reason: `Unknown type: ${type}` })
    return { id, type }
  })

/** The fields, tags and cache keys from which the pickers of the blueprint editor choose. */
export const blueprintLibrary: Resource = ({ store }) => {
  const blueprints = store.collection<Blueprint>('blueprints')
  const edits = 'setting_edit_blueprints'
  const tags = store.collection<Tag>('blueprinttags')

  return {
    ...collection<Field>({
      path: 'blueprintfields',
      records: store.collection('blueprintfields'),
      writes: edits,
      unique: { field: 'field', code: 'FIELD_ALREADY_EXISTS' },
      accept({ field, type, type_subtype, ...more }) {
        if (!field || !type) throw new ApiError('INVALID_BODY', { fields: field ? ['type'] : ['field'] })
        const subtype = type_subtype ? { type_subtype, sub_type: type_subtype } : {}
        return { ...more, field, type, ...subtype, primary_field: field.split('.')[0]! }
      },
    }),
    ...collection<Tag>({
      path: '_system/blueprinttags',
      records: tags,
      writes: edits,
      accept: ({ name, color = 'value', ...more }) => ({ ...more, name, color }),
      // Blueprints carry whole tags, so a changed one is put into each.
      wrote(_, after) {
        const isIt = (tag: unknown) => (tag as Stored<Tag> | null)?._meta?.guid === after?._meta.guid
        for (const blueprint of after ? blueprints.all().filter((one) => one.tags.some(isIt)) : []) {
          const all = blueprint.tags.map((tag) => (isIt(tag) ? after : tag))
          blueprints.replace(blueprint._meta.guid, { ...blueprint, tags: all })
        }
      },
    }),
    ...collection<CacheKey>({
      path: '_system/redis_keys',
      records: store.collection('redis_keys'),
      writes: 'setting_redis_keys',
      unique: { field: 'key', code: 'KEY_ALREADY_EXISTS' },
      accept({ key, cache_hit_count = 0, ...more }) {
        if (!key) throw new ApiError('INVALID_BODY', { fields: ['key'] })
        return { ...more, key, cache_hit_count, pins: keyPins(key) }
      },
    }),
    'POST _system/key_pin_types': (call) => ({ pins: keyPins(String(recordIn(call).key ?? '')) }),
  }
}
