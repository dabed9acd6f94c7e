import { expect, it } from 'vitest'
import { block } from '../../ground/test-blocks'
import { devicePicks, readDevice } from '../devices/devices'
import { readStorage, storagePicks } from '../storage/storage-picks'
import { keysOf, readEntry, translationPicks } from '../translations/translation-keys'
import { readRedisKey, redisKeyPicks } from '../values/redis-keys'
import { isReferenceTaken, readDefiningBlock, referencesOf } from '../values/references'
import { readSetting, settingPicks } from '../values/system-settings'
import { readTemplate, templatePicks } from '../web/template-picks'
import { findRecords } from './find-records'
import type { Pick } from './pick'

const ODD: readonly unknown[] = [null, 7, ['a'], { a: 1 }, { toString: 'x' }]
const FIELDS = ['_meta', 'id', 'key', 'label', 'language', 'name', 'pins', 'room', 'unsaved', 'value']
/** Rows whose fields hold what no studio would write, and a sound one at the end. */
const rows = [
  ...ODD,
  ...ODD.map((odd) => Object.fromEntries(FIELDS.map((field) => [field, odd]))),
  { _meta: { guid: 'g' }, id: 'good', key: 'good', label: 'good', language: 'en', name: 'good', value: 'good' },
]
const cluster = { request: async () => rows as never }
const steps = { pick() {}, offer() {}, showSystem() {}, remove() {}, create() {}, use() {} }
const context = { current: '', color: '', mayCreate: true, showsSystem: false, isBlockType: () => false }

it.each<[string, (text: string) => Promise<readonly Pick[]>]>([
  ['storages', async (text) => storagePicks(await findRecords(cluster, '', {}, readStorage), text, context, steps)],
  ['settings', async (text) => settingPicks(await findRecords(cluster, '', {}, readSetting), text, context, steps)],
  ['keys', async (text) => redisKeyPicks(await findRecords(cluster, '', {}, readRedisKey), text, context, steps)],
  [
    'templates',
    async (text) => templatePicks(await findRecords(cluster, '', {}, readTemplate), text, block('a'), steps),
  ],
  [
    'translations',
    async (text) => translationPicks(keysOf(await findRecords(cluster, '', {}, readEntry)), text, '', steps),
  ],
  [
    'devices',
    async (text) =>
      devicePicks(await findRecords(cluster, '', {}, readDevice), text, { kind: '', current: null }, () => {}),
  ],
])('odd records among the %s leave the others to be chosen', async (_, picksFor) => {
  for (const text of ['', 'good']) {
    const picks = await picksFor(text)
    expect(picks.map(({ name }) => name)).toContain('good')
    expect(picks.filter(({ name, text = '' }) => typeof name !== 'string' || typeof text !== 'string')).toEqual([])
  }
})

it('odd records among the references leave the others to be compared', async () => {
  const found = await findRecords(cluster, '', {}, readDefiningBlock)
  expect([referencesOf(found), isReferenceTaken(found, 'good', 'other')]).toEqual([['good'], true])
})
