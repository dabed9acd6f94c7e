// @vitest-environment happy-dom
import 'fake-indexeddb/auto'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createUndo } from '../history/undo'
import { createJournal } from '../journal/journal'
import { getPinsAtAction } from '../../model/pins'
import type { ActionRecord, ActionTypeDefinition } from '../../model/records'
import { block, SIZE, type, wire } from '../../ground/test-blocks'
import { testGround } from '../../ground/test-ground'
import { createDrafts } from './drafts'

const definition = (html: string, more: Partial<ActionTypeDefinition> = {}) => ({
  type: 'component_card',
  _meta: { update_hash: html },
  html,
  attributes: [],
  styling: [],
  contents: [{ content: 'body', element: 'body' }],
  ...more,
})
const CARD = '<p bp-element="main"><b bp-element="body"></b></p>'
const title = (value: string, more: object = {}) => ({ element: 'main', key: 'title', type: 'value', value, ...more })
const lang = { ...title('en'), key: 'lang' }

async function setUp() {
  const written: ActionRecord[] = []
  let known = [definition(CARD)]
  const cluster = {
    websocket_id: 'mine',
    async request(method: string, path: string, { body }: { body?: unknown } = {}) {
      if (path === 'blueprintactiontypes/types') return known
      if (path === 'blueprintactions/bulkunsaved') written.push(...(body as ActionRecord[]))
      if (method === 'POST' && path === 'blueprintactions')
        return { _meta: { guid: 'new' }, type: 'component_card', unsaved: { ...(body as object), modified_user: 'me' } }
      return {}
    },
  }
  const ground = testGround({ cluster, coreVersion: 110112 })
  const { blocks, components, types, state } = ground
  Object.assign(state, { isLoading: false, currentCoreVersion: 110112, blueprint: { _meta: { guid: 'bp' }, tags: [] } })
  await types.getType('component_card')
  const journal = createJournal()
  blocks.onChange(journal.savePoint.follow)
  const drafts = createDrafts({ ...ground, journal })
  const card = {
    type: 'component_card',
    sub_type: 'component_card',
    blueprint_guid: 'bp',
    in_pins: [wire('b', 'o', 'body')],
  }
  blocks.put([components.rebuilt(block('a', card)), block('b', { out_pins: [wire('a', 'o', 'body')] })])
  const shown = (guid = 'a') => blocks.records.get(guid)!
  return {
    blocks,
    components,
    drafts,
    journal,
    written,
    shown,
    types,
    edit: (fields: Partial<ActionRecord>) => drafts.updateActionWithData({ ...shown(), ...fields }),
    pins: (guid = 'a') => shown(guid).custom_pins?.map(({ id }) => id),
    undo: createUndo({ ...ground, journal, drafts }),
    async learn(...definitions: ReturnType<typeof definition>[]) {
      known = definitions
      await types.getType('component_card', 'new')
      await vi.advanceTimersByTimeAsync(0)
    },
  }
}

beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] }))
afterEach(() => void vi.useRealTimers())

test('an edit brings markup and pins along, as one step that undo takes back whole', async () => {
  const { edit, pins, shown, journal, undo } = await setUp()
  const before = shown()
  edit({ attributes: [title('Hi'), { ...lang, exposed: true }] })
  expect(shown().html).toContain('title="Hi"')
  expect(pins()).toContain('at-lang-main')
  expect(journal.next('undo')?.operations[0]?.changes.map(({ key }) => key)).toEqual(['attributes'])
  undo.undoRecent()
  expect(shown()).toEqual(before)
  expect(shown().modified_user).toBeUndefined()
})

test('a move builds nothing, and without its component an edit leaves what was built', async () => {
  const { blocks, drafts, edit, shown } = await setUp()
  blocks.put([{ ...shown(), html: 'old' }])
  drafts.updateActionPositionBulk(new Map([['a', [320, 320]]]))
  expect(shown()).toMatchObject({ position: [320, 320], html: 'old' })
  blocks.put([{ ...shown(), sub_type: 'component_gone' }])
  expect(edit({ attributes: [title('Hi')] })).toBe(true)
  expect(shown()).toMatchObject({ attributes: [title('Hi')], html: 'old', custom_pins: [{}, {}, {}, {}, {}] })
})

test('what two people do to one block at once is joined, and built of both', async () => {
  const { drafts, edit, pins, shown, written, components } = await setUp()
  const theirs = { ...shown(), attributes: [{ ...lang, exposed: true }], outlet: 'shop', modified_user: 'ines' }
  edit({ attributes: [title('Hi')], content_pins: [{ content: 'body', duplicate_count: 1 }] })
  const data = components.rebuilt(theirs)
  await drafts.broadcastUnsaved({ websocket_id: 'theirs', message: { method: 'updated', data } })
  expect(pins()).toEqual(expect.arrayContaining(['body', 'body_duplicate_0001', 'at-lang-main']))
  expect(shown().html).toMatch(/title="Hi".*bp-outlet/)
  expect(components.rebuilt(shown())).toBe(shown())
  await drafts.drain()
  expect(written.at(-1)).toEqual({ ...shown(), ...SIZE })
})

test('a changed component changes its blocks, as nobody and without a write; what waits goes with the new markup', async () => {
  const { drafts, edit, journal, learn, pins, shown, undo, written } = await setUp()
  const saved = shown()
  await learn(definition('<i bp-element="main"></i>'))
  expect(shown().html).toContain('<i')
  await drafts.drain()
  expect([shown().modified_user, written.length, journal.revisionState.canUndo]).toEqual([undefined, 0, false])
  edit({ attributes: [title('Hi')] })
  undo.undoRecent()
  await drafts.drain()
  // The cluster drops a draft that is as the block was saved.
  expect(written).toEqual([{ ...saved, ...SIZE }])

  edit({ attributes: [title('Hi')] })
  await learn(definition(CARD))
  await drafts.drain()
  expect(written.at(-1)).toMatchObject({ html: shown().html, modified_user: 'me' })
  expect([shown().html, pins()]).toEqual([expect.stringContaining('<p'), expect.arrayContaining(['class-body'])])
})

test('who takes a pin away takes its wires off both blocks, and nobody else does', async () => {
  const { blocks, components, drafts, edit, shown } = await setUp()
  edit({ content_pins: [{ content: 'body', extended_pins: 1 }] })
  const further = wire('b', 'o', 'body_extended_0000')
  const other = { ...shown('b'), out_pins: [...shown('b').out_pins, { ...further, action_guid: 'a' }] }
  drafts.updateActions([{ ...shown(), in_pins: [...shown().in_pins, further] }, other])
  const fewer = { ...shown(), content_pins: [{ content: 'body' }] }
  expect(components.rebuilt(fewer).in_pins).toHaveLength(2)
  drafts.updateActions(components.withoutLostWires(fewer))
  expect([...blocks.records.values()].flatMap(({ in_pins, out_pins }) => [...in_pins, ...out_pins])).toEqual([
    wire('b', 'o', 'body'),
    wire('a', 'o', 'body'),
  ])
})

test('a block from before components had a list of what they show keeps all its pins', async () => {
  const { edit, pins, shown } = await setUp()
  const { content_pins: _, ...old } = shown()
  edit({
    ...old,
    content_pins: undefined,
    in_pins: [wire('b', 'o', 'body_extended_0001'), wire('b', 'o', 'body_duplicate_0001')],
  })
  expect(pins()).toEqual(expect.arrayContaining(['body_extended_0000', 'body_extended_0001', 'body_duplicate_0001']))
})

test('a wire whose pin is gone stays to be seen', () => {
  const card = block('a', { type: 'component_card', in_pins: [wire('b', 'o', 'class-gone', 'uiclass')] })
  const context = { block: card, definition: type(['value'], []), coreVersion: 110112, active: false }
  expect(getPinsAtAction('in', context)).toMatchObject([{ id: 'value' }, { id: 'class-gone', type: 'uiclass' }])
})

test('a new block has what its component begins with; one whose component is unknown is not added', async () => {
  const { drafts, learn, pins, shown, types } = await setUp()
  await learn(definition(CARD, { attributes: [title('Hello')] }))
  await drafts.storeAction({ type: 'component_card' })
  expect(shown('new')).toMatchObject({ sub_type: 'component_card', attributes: [{ value: 'Hello' }] })
  expect(shown('new').html).toMatch(/bp-guid="new".*title="Hello"/)
  expect(pins('new')).toContain('body')
  vi.spyOn(types, 'getType').mockResolvedValue(null)
  await expect(drafts.storeAction({ type: 'component_none' })).rejects.toThrow()
})
