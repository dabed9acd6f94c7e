import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import type { Change } from '../blueprints/changes'
import type { Block, BlockType, Blueprint } from '../blueprints/records'
import { createCluster } from '../server'
import { PROFILES } from '../seed/profiles'
import { createSite } from '../site'
import { HOUR, type Stored } from '../store'
import { ask, openWindow, play, tokenFor } from '../test-client'

vi.setConfig({ testTimeout: 20_000 })
const cluster = createCluster({ address: '127.0.11.3', port: 0, quiet: true })
let url: string
let token: string

beforeAll(async () => {
  await cluster.start()
  url = cluster.url
  token = await tokenFor(url)
})
beforeEach(() => play(url, 'reset'))
afterAll(() => cluster.stop())

const call = async <T>(method: string, path: string, body?: unknown, own = token) =>
  (await ask(url, method, path, { token: own, body })).body as T
const named = async (title: string) =>
  (await call<Stored<Blueprint>[]>('POST', 'blueprints/search', { term: { 'title.keyword': title } }))[0]!
const blocksOf = (guid: string, more: object = {}) =>
  call<Stored<Block>[]>('POST', 'blueprintactions/search', { term: { blueprint_guid: guid }, limit: -1, ...more })
const newestChange = async (guid: string) => {
  const body = { limit: 1, term: { blueprint_guid: guid }, sort: { '_meta.created': 'desc' } }
  return (await call<Stored<Change>[]>('POST', 'blueprintchanges/search', body))[0]
}
const set = (key: string, value: unknown) => [{ type: 'set.field', key, value }]

describe('a blueprint', () => {
  it('is made, found by both its names, switched, and tells who changed it last', async () => {
    const made = await call<Stored<Blueprint>>('POST', 'blueprints', { title: '....', active: false })
    expect(made).toMatchObject({
      title: '....',
      active: false,
      tags: [],
      short_id: expect.stringMatching(/^[a-z0-9]{8}$/),
    })
    expect(await newestChange(made._meta.guid)).toMatchObject({
      type: 'created',
      created_by: { user: { username: 'demo' } },
    })
    for (const name of [made.short_id, made._meta.guid]) expect(await call('GET', `blueprints/${name}`)).toEqual(made)
    expect(made).toMatchObject({ last_modified: { created_by: { user: { firstname: 'Robin' } } } })
    const path = `blueprints/update/set/active/${made._meta.guid}`
    expect(await call('PUT', path)).toMatchObject({ active: true })
    expect(await call('PUT', path.replace('active', 'inactive'))).toMatchObject({ active: false })
  })

  it('takes its new name to its blocks and into the history', async () => {
    const { _meta } = await named('Invoice mail')
    await call('PUT', `blueprints/apply/${_meta.guid}`, set('title', 'Bills'))
    expect((await blocksOf(_meta.guid)).map((block) => block.blueprint_title)).toEqual(Array(9).fill('Bills'))
    expect(await newestChange(_meta.guid)).toMatchObject({
      blueprint_title: 'Bills',
      blueprint_old_title: 'Invoice mail',
    })
  })

  it('waits in the trash with its blocks, for two days', async () => {
    const { _meta } = await named('Invoice mail')
    await call('DELETE', `blueprints/${_meta.guid}`)
    expect(await call('GET', `blueprints/${_meta.guid}`)).toEqual({ error: 'DOCUMENT_NOT_FOUND' })
    const trash = {
      include_removed: true,
      bool: { must: [{ range: { '_meta.removed': { gt: 0 } } }, { term: { in_trash: true } }] },
    }
    expect(await call('POST', 'blueprints/search', trash)).toHaveLength(3)
    expect(await blocksOf(_meta.guid, { include_removed: true })).toEqual([])
    expect(await call('POST', 'blueprints/restore', { guid: _meta.guid })).not.toHaveProperty('in_trash')
    expect(await blocksOf(_meta.guid)).toHaveLength(9)
  })

  it('answers the probe for manifests as an older cluster does', async () => {
    expect(await ask(url, 'POST', 'blueprints/manifest', { token, body: {} })).toMatchObject({ status: 405 })
  })

  it('knows which blocks were saved since it last ran anew', async () => {
    const { _meta } = await named('Order intake')
    const { guid } = _meta
    const waiting = () => call<string[]>('GET', `blueprints/deploy/${guid}/actions/guids`)
    const [block] = await blocksOf(guid)
    await call('PUT', 'blueprintactions/bulkunsaved', [{ ...block, label: 'new' }])
    await call('POST', `blueprintactions/unsaved/${guid}`, { guids: [block!._meta.guid] })
    expect(await waiting()).toContain(block!._meta.guid)
    const page = await openWindow(url, token)
    page.send({ method: 'subscribe', channel: `blueprintactions:updates:${guid}` })
    await page.request('POST', 'blueprints/deploy-selected', {
      body: { types: [{ key: 'x', type: 'blueprint', guid }] },
    })
    expect(await page.next((frame) => 'broadcast' in frame)).toMatchObject({
      broadcast: { event: 'deploy', websocket_id: page.id },
    })
    expect(await waiting()).toEqual([])
    page.close()
  })

  it('can be had in any size', async () => {
    const { _meta } = await named('Return labels')
    const clone: Stored<Blueprint> = await play(url, 'clone', { guid: _meta.guid, blocks: 32 })
    const blocks = await blocksOf(clone._meta.guid)
    const guids = new Set(blocks.map((block) => block._meta.guid))
    const wires = blocks.flatMap((block) => [...block.in_pins!, ...block.out_pins!]).filter((pin) => pin.action_guid)
    expect([blocks.length, guids.size]).toEqual([32, 32])
    expect(wires.length).toBeGreaterThan(80)
    expect(wires.every((wire) => guids.has(wire.action_guid!))).toBe(true)
  })
})

it('tells how much blueprints ran, alike for one and for many', async () => {
  const [busy, idle] = [await named('Order intake'), await named('Warehouse scanner')]
  const guids = [busy, idle].map(({ _meta }) => _meta.guid)
  const body = { blueprint_guids: guids, hours: 48 }
  type Row = { total: number; buckets: { count: number; hour_start: number }[] }
  const { blueprints } = await call<{ blueprints: Record<string, Row> }>('POST', 'blueprintactions/activity/bulk', body)
  const [row, none] = guids.map((guid) => blueprints[guid]!) as [Row, Row]
  expect([row.buckets.length, none.total]).toEqual([48, 0])
  expect(row.total).toBe(row.buckets.reduce((sum, { count }) => sum + count, 0))
  expect(row.total).toBeGreaterThan(0)
  expect(await call('GET', `blueprintactions/activity/${guids[0]}?hours=48`)).toEqual({ buckets: row.buckets })
})

describe('block types', () => {
  it('come in the order asked, without unknown ones', async () => {
    const types = await call<BlockType[]>('POST', 'blueprintactiontypes/types', { types: ['storage', 'gone', 'group'] })
    expect(types.map(({ type }) => type)).toEqual(['storage', 'group'])
  })

  /** What the add-block picker sends for a wire dragged from an out-pin. */
  const dragged = (text: string, pin: string) => ({
    limit: 10,
    constant_score: true,
    bool: {
      should: [{ term: { 'first_in_pin_type.keyword': { value: pin, boost: 10 } } }],
      must_not: [{ term: { deprecated: { value: true } } }, { prefix: { 'type.keyword': 'component_' } }],
      must: [
        ...(text
          ? [
              {
                bool: {
                  minimum_should_match: 1,
                  should: [
                    {
                      multi_match: {
                        query: text,
                        fields: ['exact_match^6', 'name^5', 'aliases^5'],
                        type: 'best_fields',
                        fuzziness: 'AUTO',
                        boost: 2,
                      },
                    },
                  ],
                },
              },
            ]
          : []),
        {
          bool: {
            minimum_should_match: 1,
            should: [{ term: { 'required_parent_elements.keyword': { value: 'none', boost: 0 } } }],
          },
        },
        { terms: { 'in_pin_types.keyword': text.length > 1 ? [pin, 'any_type'] : [pin] } },
      ],
    },
  })
  it.each([
    ['higher', 'number', 'condition_higher'],
    ['respond', 'flow', 'httpconnection_respond'],
    ['log', 'value', 'function_log'],
  ])('are found by typing "%s" behind a wire of type %s', async (text, pin, type) => {
    expect((await call<BlockType[]>('POST', 'blueprintactiontypes/search', dragged(text, pin)))[0]).toMatchObject({
      type,
    })
  })

  it('tell what usually follows them', async () => {
    const path = 'blueprintactions/knowledge/next-blocks?type=elseif&method=out&pin=flow&limit=2'
    const { total, suggestions } = await call<{ total: number; suggestions: { share: number }[] }>('GET', path)
    expect(total).toBeGreaterThan(12)
    expect(suggestions).toHaveLength(2)
    expect(suggestions[0]!.share).toBeGreaterThan(suggestions[1]!.share)
  })

  it('include every one that the editor makes by itself', async () => {
    const types = `object_new_fields object_update_fields state_text file_custom number_default float_default
      date_currentdate value_default_icon value_default component_translate_key uiclass_custom uistyle_custom
      fielddefinitions_get_multiple array_values_numbers array_of_dates array_of_objects array_with_arrays
      array_values_default storage user_current function_custom_execute function_custom_execute_from_trigger
      condition_is_true inpinfunction_select mutations_set_bp_field_multiple web_page state_flow_modal
      trigger_custom_function on_startup_register_uri_get on_startup_register_uri_post storage_event
      schedule_repeating_event state_page uicomponent_page comment_warning_icon comment_chat
      httpconnection_current_request email_event comment_block comment_title trigger_function user_host_url
      state_trigger_custom_function system_event_startup uicomponent_foreach_return uicomponent_rowrender_return
      uicomponent_export_return object_field_getter_multiple function_return`.split(/\s+/)
    const found = await call<BlockType[]>('POST', 'blueprintactiontypes/types', { types })
    expect(found.map(({ type }) => type)).toEqual(types)
  })
})

describe('what the pickers offer', () => {
  it.each([
    ['blueprintfields', { field: 'total', type: 'number' }, 'FIELD_ALREADY_EXISTS'],
    ['_system/storages', { name: 'orders' }, 'STORAGE_ALREADY_EXISTS'],
    ['_system/redis_keys', { key: 'order:{id:colour}' }, 'INVALID_BODY'],
  ])('%s refuses %o', async (path, body, error) => expect(await call('POST', path, body)).toMatchObject({ error }))

  it('knows the parts of a field name and of a cache key', async () => {
    const field = { field: 'address.door', type: 'array', type_subtype: 'value' }
    expect(await call('POST', 'blueprintfields', field)).toMatchObject({ primary_field: 'address', sub_type: 'value' })
    const pins = [
      { id: 'id', type: 'number' },
      { id: 'sku', type: 'value' },
    ]
    expect(await call('POST', '_system/key_pin_types', { key: 'order:{id:number}:{sku}' })).toEqual({ pins })
  })

  it('gives a changed tag to the blueprints that carry it', async () => {
    const { tags } = await named('Return labels')
    const [tag] = tags as Stored<{ name: string }>[]
    await call('PUT', `_system/blueprinttags/${tag!._meta.guid}`, set('name', 'sales'))
    expect((await named('Order intake')).tags).toMatchObject([{ name: 'sales' }, { name: 'api' }])
  })
})

describe('settings', () => {
  const find = (label: string) =>
    call<Stored<{ value: string }>[]>('POST', '_system/system_key_value/search', {
      bool: { must: [{ terms: { 'label.keyword': [label] } }, { term: { simulating: { value: false } } }] },
    })

  it('are written by label, keep what was not sent, and remember it', async () => {
    const [before] = await find('partner.url')
    await call('PUT', 'settings', { label: 'partner.url', value: 'https://new.example' })
    const after = await find('partner.url')
    expect(after).toMatchObject([
      { _meta: { guid: before!._meta.guid }, value: 'https://new.example', description: '' },
    ])
    const revisions = await call('GET', `_system/system_key_value/${before!._meta.guid}/revisions`)
    expect(revisions).toMatchObject([{ changes_count: 1, user: { username: 'demo' } }])
  })

  it('show a secure value only to those who may change it', async () => {
    const [secret] = await find('postmark_token')
    expect(secret!.value).toBe('••••••')
    const path = `_system/system_key_value/${secret!._meta.guid}/secure`
    expect(await call('GET', path)).toMatchObject({ value: 'not-a-real-token' })
    expect(await call('GET', path, undefined, await tokenFor(url, 'mira'))).toMatchObject({
      error: 'INSUFFICIENT_PERMISSIONS',
    })
  })
})

it('forgets what lay in the trash for two days, with its blocks', async () => {
  let now = Date.now()
  const site = createSite({ profile: PROFILES[0], seed: 'trash', now: () => now, quiet: true })
  const { store, tokens, users } = site.cluster
  const sizes = () => ['blueprints', 'blueprintactions'].map((name) => store.collection(name).all().length)
  const search = () => {
    const request = {
      method: 'POST',
      path: 'blueprints/search',
      body: {},
      token: tokens.issue(users.all()[0]!),
      ip: '',
    }
    return site.answer(request)
  }
  const [blueprints, blocks] = sizes() as [number, number]
  now += 17 * HOUR * 1000
  await search()
  expect(sizes()).toEqual([blueprints, blocks])
  // One of the two that are removed at the start had lain there for 30 hours, with its single block.
  now += 2 * HOUR * 1000
  await search()
  expect(sizes()).toEqual([blueprints - 1, blocks - 1])
  site.end()
})
