import { numberOf, type Row } from '#components/format/row'
import { Format } from '#core/text/format'
import { textOf } from '#libs/values'
import { Shield } from '@lucide/vue'
import type { Component } from 'vue'
import { byteSize, cacheHitRate, UNKNOWN, wholeNumber } from './figures'
import type { StorageRecord } from './storage-page'

/** One line of a card. With a tone the value is a badge. */
export interface Fact {
  label: string
  value: string
  tone?: string
  icon?: Component
}

const state = (label: string, isOn: unknown, off = 'off'): Fact =>
  isOn === true ? { label, value: 'Enabled', tone: 'ok' } : { label, value: 'Disabled', tone: off }

const when = (condition: unknown, fact: Fact): Fact[] => (condition === true ? [fact] : [])

const PROTECTED: Fact = { label: 'Developer read', value: 'Protected', tone: 'warn', icon: Shield }

export function storageDetails({ name, dynamic, options, _meta }: StorageRecord): Fact[] {
  const created = numberOf(_meta.created)
  return [
    { label: 'Name', value: textOf(name) || UNKNOWN },
    state('Elasticsearch', options.elasticsearch_enabled),
    state('Dynamic mapping', dynamic),
    state('Revisions', options.revisions, 'bad'),
    ...when(options.time_series, { label: 'Time series', value: 'Yes', tone: 'info' }),
    ...when(options.hard_delete, { label: 'Hard delete', value: 'Yes', tone: 'bad' }),
    ...when(options.blueprint_disabled, { label: 'Blueprint access', value: 'Disabled', tone: 'off' }),
    ...when(options.protect_developer_read, PROTECTED),
    ...when(created > 0, { label: 'Created', value: Format.dateHuman(created) }),
  ]
}

export const storageStats = (storage: StorageRecord): Fact[] => [
  { label: 'Size on disk', value: byteSize(storage.doc_size_in_bytes) },
  { label: 'Segment memory', value: byteSize(storage.memory_total_in_bytes) },
  { label: 'Doc values memory', value: byteSize(storage.memory_docs_in_bytes) },
  { label: 'Shards', value: wholeNumber(storage.active_shards) },
  { label: 'Cache hit rate', value: cacheHitRate(storage.cache_hit_count, storage.cache_miss_count) },
  { label: 'Cache hits', value: wholeNumber(storage.cache_hit_count) },
  { label: 'Cache misses', value: wholeNumber(storage.cache_miss_count) },
]

/** The facts about the cluster's cache. There are none when the cluster says nothing about it. */
export function redisStats(statistics: Row | null): Fact[] {
  const { memory_used_human, used_memory_human, total_keys } = statistics ?? {}
  const memory = textOf(memory_used_human) || textOf(used_memory_human)
  if (!memory && typeof total_keys !== 'number') return []
  return [
    { label: 'Memory used', value: memory || UNKNOWN },
    { label: 'Total keys', value: wholeNumber(total_keys) },
  ]
}
