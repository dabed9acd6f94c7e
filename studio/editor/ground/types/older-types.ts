import { Logger } from '#core/events/logger'
import { isObject, messageOf } from '#libs/values'
import { readType, type NamedType } from '../../model/read-type'

const LIST = 'action_types'

const log = new Logger('Action Type Cache')

/** Takes the definitions that an earlier version kept in the browser's local storage. They are removed from there. */
export function takeOlderTypes(storage: Pick<Storage, 'getItem' | 'removeItem'>): NamedType[] {
  const names = (storage.getItem(LIST) ?? '').split(';').filter(Boolean)
  const found = names.flatMap((type) => {
    const key = (part: string) => `action_type:${type}:${part}`
    try {
      const definition: unknown = JSON.parse(storage.getItem(key('json')) ?? 'null')
      const update_hash = storage.getItem(key('hash')) ?? undefined
      for (const part of ['json', 'hash', 'time']) storage.removeItem(key(part))
      const _meta = { ...Object(isObject(definition) && definition._meta), update_hash }
      return (isObject(definition) && readType({ ...definition, type, _meta })) || []
    } catch (error) {
      log.error('Could not take over', type, messageOf(error))
      return []
    }
  })
  storage.removeItem(LIST)
  return found
}
