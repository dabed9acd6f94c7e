// @vitest-environment happy-dom
import 'fake-indexeddb/auto'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { isObject } from '#libs/values'
import { createCluster } from '../../../../packages/dev-cluster/server'
import { ask, tokenFor } from '../../../../packages/dev-cluster/test-client'
import { createJournal } from '../journal/journal'
import { readBlock } from '../../model/read-block'
import type { Named } from '../../model/readers'
import type { ActionRecord, ActionTypeDefinition } from '../../model/records'
import { block, SIZE, wire } from '../../ground/test-blocks'
import { testGround } from '../../ground/test-ground'
import { createDrafts } from './drafts'

type Stored = Record<string, unknown>

const ODD = [null, 7, 'text', true, {}, [], [null], ['text'], [{}], [[]], 1e10, -1]

const few = { id: 'a', type: 'value', state: 'A' }
const pin = {
  id: 'note',
  type: 'value',
  type_subtype: 'value',
  state: 'Note',
  info: 'Help',
  required: true,
  optional: true,
  deprecated: true,
  deprecated_from_version: 1,
  hide_when_filled: ['a'],
  hide_unused: true,
  show_when_filled: 'a',
  use_on_selected_type: 'value',
  take_over_incoming_state: true,
  is_field: true,
  custom_in_pins: [few],
  custom_function_required_pins: [few],
}
const called = {
  _meta: { guid: 'near' },
  event: 'shop.order',
  is_public: true,
  blueprint_guid: 'bp',
  function_return_pins: [few],
  custom_out_pins: [few],
  unsaved: { event: 'shop.order', blueprint_guid: 'bp' },
}
const attribute = {
  element: 'main',
  key: 'title',
  attribute: 'title',
  exposed: false,
  custom: true,
  type: 'value',
  value: 'a',
}
const BLOCK: Omit<Record<Named<ActionRecord>, unknown>, 'type'> = {
  _meta: { guid: 'odd', entity: 1, created: 1_700_000_000, updated: 1_700_000_000, removed: 0, update_hash: 'a' },
  blueprint_guid: 'bp',
  active: true,
  position: [0, 0],
  width: 300,
  height: 200,
  in_pins: [
    { ...wire('near', 'value', 'note'), type_subtype: 'value', skip_custom_pins: 1 },
    { in_id: 'b', value: 1 },
  ],
  out_pins: [wire('near', 'flow', 'flow', 'flow')],
  custom_pins: [pin],
  custom_in_pins: [few],
  custom_out_pins: [few],
  pre_custom_out_pins: [few],
  custom_function_required_pins: [few],
  sub_type: 'component_text',
  html: '<p></p>',
  attributes: [attribute],
  styling: [attribute],
  content_pins: [{ content: 'a', type: 'value', state: 'A', extended_pins: 1, duplicate_count: 1 }],
  extended_pins: 1,
  out_extended_pins: 1,
  options: ['one'],
  function: called,
  modal: called,
  selected_functions: [called, null],
  bp_fields: [{ field: 'name', type: 'value', type_subtype: 'value', guid: 'f', state: 'Name' }],
  bp_field: 'name',
  bp_field_type: 'array',
  bp_field_type_subtype: 'value',
  storages: ['orders'],
  outlet: 'main',
  event: 'shop.order',
  value: 'a',
  label: 'Total',
  is_public: true,
  modified_user: 'ines',
  is_created: true,
  is_removed: false,
}

const TYPE: Omit<Record<Named<ActionTypeDefinition>, unknown>, 'type'> = {
  _meta: { guid: 'type', update_hash: 'a' },
  text: 'Odd',
  group: 'value',
  base_group: 'condition',
  deprecated: false,
  in_pins: [pin, few],
  out_pins: [few],
  custom_function_required_pins: [few],
  create_more_pins: 'value',
  duplicate_bpfields: true,
  create_more_pins_take_over_incoming_state: true,
  add_elseif_pins: true,
  field_selector: true,
  field_selector_type: 'in',
  field_selector_type_top: true,
  field_selector_type_take_over_incoming_state: true,
  field_selector_type_pin_type: 'value',
  field_selector_type_pin_required: true,
  field_selector_type_pin_custom_function_required_pins: [few],
  field_render_in_pins_per_field: [few],
  field_allow_multiple: true,
  choose_functions_max: 3,
  require_storage_selector: true,
  require_field_selector: true,
  field_forced_type: ['file'],
  available_types: ['value'],
  html: '<p bp-element="main"></p>',
  attributes: [attribute],
  styling: [attribute],
  contents: [{ content: 'a', type: 'value', state: 'A', element: 'main' }],
}

/** Copies of the value, each with something odd in another place. */
function* spoilt(value: unknown): Generator<[place: string, copy: unknown]> {
  if (typeof value !== 'object' || value === null) return
  for (const [key, inner] of Object.entries(value)) {
    const put = (other: unknown) => (Array.isArray(value) ? value.with(Number(key), other) : { ...value, [key]: other })
    for (const odd of ODD) yield [`${key} = ${JSON.stringify(odd)}`, put(odd)]
    for (const [place, copy] of spoilt(inner)) yield [`${key}.${place}`, put(copy)]
  }
}

/** Of a block's wires and constants only what is an entry stays. */
const entriesIn = (list: unknown) => (Array.isArray(list) ? list.filter(isObject) : list)

const measureText = (words: string) => ({ width: 7 * words.length })
HTMLCanvasElement.prototype.getContext = (() => ({ measureText })) as never

const server = createCluster({ address: '127.0.33.1', quiet: true })
let types: Stored[] = []
beforeAll(async () => {
  await server.start()
  const body = { limit: 5000 }
  types = (await ask(server.url, 'POST', 'blueprintactiontypes/search', { token: await tokenFor(server.url), body }))
    .body
})
afterAll(() => server.stop())

function openCanvas() {
  let written: Stored[] = []
  let asked: unknown = null
  const ground = testGround({
    cluster: {
      websocket_id: 'mine',
      async request(_: string, path: string, { body }: { body?: unknown } = {}) {
        if (path === 'blueprintactions/bulkunsaved') written = JSON.parse(JSON.stringify(body))
        return path === 'blueprintactiontypes/types' ? [asked] : {}
      },
    },
  })
  const { blocks, shapes, types } = ground
  Object.assign(ground.state, { isLoading: false, blueprint: { _meta: { guid: 'bp' }, tags: [] } })
  const drafts = createDrafts({ ...ground, journal: createJournal() })
  return {
    blocks,
    drafts,
    written: () => written,
    /** Opens a blueprint of two blocks, changes both, and answers what the cluster got of the odd one. */
    async work(row: unknown): Promise<Stored | undefined> {
      blocks.remove(blocks.records.keys())
      const near = block('near', {
        in_pins: [wire('odd', 'flow', 'flow', 'flow')],
        out_pins: [wire('odd', 'value', 'note')],
      })
      blocks.put([readBlock(row)!, near])
      for (const { _meta } of blocks.records.values()) {
        const { width, height } = shapes.of(_meta.guid)
        if (!Number.isFinite(width + height)) throw new Error('has no size')
      }
      drafts.updateActions(['odd', 'near'].map((guid) => ({ ...blocks.records.get(guid)!, note: 'edited' })))
      await drafts.sendBulkUpdate()
      return written.find(({ _meta }) => (_meta as Stored).guid === 'odd')
    },
    async learn(type: Stored, hash: string): Promise<void> {
      asked = type
      await types.getType(String(type.type), hash)
    },
  }
}

/** What went wrong, and where. */
async function faultsOf(cases: Iterable<[place: string, run: () => Promise<void>]>): Promise<string[]> {
  const faults: string[] = []
  for (const [place, run] of cases) await run().catch((error: Error) => faults.push(`${place}: ${error.message}`))
  return faults
}

test(
  'whatever stands in a field of a block, both blocks can be changed, and it stays',
  { timeout: 60_000 },
  async () => {
    const canvas = openCanvas()
    for (const type of types) await canvas.learn(type, 'new')
    function* cases(): Generator<[string, () => Promise<void>]> {
      let turn = 0
      for (const [place, copy] of spoilt(BLOCK)) {
        const { _meta, ...fields } = copy as Stored
        // Without a guid it is no block, and an edit keeps what a colleague has removed.
        if (/^(?:_meta|_meta\.guid) =|^is_removed = true/.test(place)) continue
        const unsaved: Stored = { ...fields, type: types[turn++ % types.length]!.type }
        yield [
          `${unsaved.type}.${place}`,
          async () =>
            expect(await canvas.work({ _meta, type: unsaved.type, unsaved })).toEqual({
              ...unsaved,
              _meta,
              in_pins: entriesIn(unsaved.in_pins),
              out_pins: entriesIn(unsaved.out_pins),
              note: 'edited',
              modified_user: 'me',
              ...SIZE,
            }),
        ]
      }
    }
    expect(await faultsOf(cases())).toEqual([])
  },
)

test('whatever stands in a block type, blocks of that type are drawn', { timeout: 60_000 }, async () => {
  const canvas = openCanvas()
  function* cases(): Generator<[string, () => Promise<void>]> {
    for (const [place, copy] of spoilt(TYPE)) {
      const learn = () => canvas.learn({ ...(copy as Stored), type: 'odd' }, place)
      yield [place, async () => (await learn(), void (await canvas.work({ ...BLOCK, type: 'odd' })))]
    }
  }
  expect(await faultsOf(cases())).toEqual([])
})

test('an edit on its way takes along what a colleague has just stored, readable or not', async () => {
  const { blocks, drafts, written } = openCanvas()
  const stored = block('odd', { blueprint_guid: 'bp', modified_user: 'ines' })
  blocks.put([stored])
  drafts.updateActionWithData({ ...stored, note: 'edited' })
  const data = { ...stored, custom_pins: 'none' }
  await drafts.broadcastUnsaved({ websocket_id: 'theirs', message: { method: 'updated', data } })
  await drafts.sendBulkUpdate()
  expect(written()).toMatchObject([{ note: 'edited', custom_pins: 'none' }])
})
