import { CircleAlert, Key, Plus } from '@lucide/vue'
import { always, list, record, text } from '../../model/readers'
import type { ActionRecord, PinDef } from '../../model/records'
import type { Fields } from '../block-change'
import type { Pick } from '../choice/pick'

export interface RedisKey {
  readonly key?: string
  readonly pins?: readonly RedisPin[]
}
interface RedisPin {
  readonly id: string
  readonly type: string
}
const name = always(text, '')
export const readRedisKey = record<RedisKey>({ key: text, pins: list(record<RedisPin>({ id: name, type: name })) })

const TYPES = ['value', 'number', 'date', 'condition']
const PIN = 'redis-pin-'

export const newRedisKey = (text: string): string => text.replaceAll(' ', '_').toLowerCase()

/** Whether each "{name:type}" in a key has a known type, since a pin is made of it. */
export const isValidRedisKey = (text: string): boolean =>
  [...text.toLowerCase().matchAll(/\{([^}]*)\}/g)].every(([, part]) => TYPES.includes(part!.trim().split(':')[1] ?? ''))

/** The fields of a block that works on the key. Pins of its former key are removed. */
export function redisKeyFields({ custom_pins }: ActionRecord, { key, pins = [] }: RedisKey): Fields {
  const kept = (custom_pins ?? []).filter(({ id }) => id && !id.startsWith(PIN))
  const own = pins.map(({ id, type }): PinDef => ({ id: `${PIN}${id}`, type, state: id }))
  return { redis_key: key, custom_pins: custom_pins || own.length ? [...kept, ...own] : undefined }
}

const describe = ({ pins }: RedisKey): string =>
  pins?.length ? `dynamic key with ${pins.map(({ id }) => id).join(', and ')}` : 'static key'

export function redisKeyPicks(
  found: readonly RedisKey[],
  text: string,
  { current, mayCreate }: { current: unknown; mayCreate: boolean },
  { pick, offer }: { pick(key: RedisKey): unknown; offer(): unknown },
): Pick[] {
  const wanted = newRedisKey(text)
  const isNew = wanted !== '' && !found.some(({ key }) => key?.toLowerCase() === wanted)
  const invalid: Pick = {
    key: 'invalid',
    kind: 'offer',
    icon: CircleAlert,
    name: 'Invalid Key',
    isDoubtful: true,
    choose() {},
    text: 'The key you currently wrote is invalid, you can use brackets within the key but the need to be type based. For example name-{type:number} is supported.',
  }
  const offered: Pick = {
    key: 'new',
    kind: 'offer',
    icon: Plus,
    name: text,
    choose: offer,
    text: `${found.length ? 'Choose this' : 'Just hit enter'} to create this key. Redis keys support dynamic typing, you can use {name:value} to automatically create an inpin with the id name and the type value.`,
  }
  return [
    ...(isNew && mayCreate ? [isValidRedisKey(text) ? offered : invalid] : []),
    ...found.map((key, index): Pick => ({
      key: key.key ?? String(index),
      icon: Key,
      name: key.key ?? '',
      text: describe(key),
      isChosen: key.key === current,
      choose: () => pick(key),
    })),
  ]
}
