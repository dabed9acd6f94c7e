// @vitest-environment happy-dom
import { createEventhub } from '#core/events/eventhub'
import { afterEach, expect, test, vi } from 'vitest'
import { nextTick } from 'vue'
import { createBlocks } from '../../ground/blocks'
import { createLifetime } from '#core/events/lifetime'
import type { BlueprintRecord } from '../../model/records'
import { createState } from '../../ground/state'
import { block } from '../../ground/test-blocks'
import { createNavigation, type NavigationOptions } from './navigation'
import { referenceOf } from './references'

const KEY = 'bp:ui:blueprint:search:item'
const [ONE, TWO] = [block('11111111aaaa'), block('22222222bbbb')]
const UNDRAWN = block('44444444dddd', { is_created: true, is_removed: true })
let lifetime = createLifetime()
afterEach(() => {
  lifetime.dispose()
  lifetime = createLifetime()
  localStorage.clear()
})

function setUp(query = '', storage: NavigationOptions['storage'] = localStorage) {
  const blocks = createBlocks()
  const { state } = createState(false)
  const focusAction = vi.fn<(guid: string) => void>()
  const openWindow = vi.fn<(address: string) => void>()
  const notify = vi.fn()
  const request = vi.fn<(method: string, path: string) => Promise<unknown>>(async () => ({ short_id: 'ab12' }))
  state.blueprint = { _meta: { guid: 'bp' }, tags: [] } as BlueprintRecord
  const navigation = createNavigation({
    blocks,
    state,
    lifetime,
    notify,
    openWindow,
    storage,
    hub: createEventhub(),
    canvas: { focusAction, pointer: { partUnder: () => ({ head: null, pin: null }) } },
    running: { handOver: () => ({}) },
    cluster: { request, websocket_id: '' } as never,
    query: () => new URLSearchParams(query),
  })
  return { blocks, state, focusAction, notify, openWindow, request, navigation }
}

test.each([
  ['the first characters of a guid', 'a=22222222', ''],
  ['a whole guid', 'a=22222222bbbb', ''],
  ['a guid by its older name', 'action_guid=22222222bbbb', ''],
  ['nothing, but another window left one', '', '22222222bbbb'],
])('the page opens at the block when its address has %s', async (_, query, left) => {
  if (left) localStorage.setItem(KEY, left)
  const { blocks, state, focusAction } = setUp(query)
  blocks.put([ONE, TWO])
  state.isLoading = false
  await nextTick()
  expect(focusAction.mock.calls).toEqual([['22222222bbbb']])
  expect(localStorage.getItem(KEY)).toBeNull()
})

test('a block that the kept copy lacks is gone to once the cluster has sent it', async () => {
  const { blocks, state, focusAction } = setUp('a=22222222')
  blocks.put([ONE])
  Object.assign(state, { isLoading: false, servingFromCache: true })
  await nextTick()
  expect(focusAction).not.toHaveBeenCalled()
  blocks.put([TWO])
  state.servingFromCache = false
  await nextTick()
  expect(focusAction).toHaveBeenCalledExactlyOnceWith('22222222bbbb')
})

test('a function is gone to here, or in a window of its own blueprint', async () => {
  const { blocks, focusAction, openWindow, request, navigation } = setUp()
  blocks.put([ONE])
  await navigation.goToFunction({ guid: ONE._meta.guid, blueprint_guid: 'moved since' })
  expect(focusAction).toHaveBeenCalledWith(ONE._meta.guid)
  await navigation.goToFunction({ guid: '33333333cccc', blueprint_guid: 'other' })
  expect(openWindow.mock.calls).toEqual([[expect.stringMatching(/\/blueprints\/view\/ab12\?a=33333333$/)]])
  request.mockRejectedValueOnce(new Error('gone'))
  await navigation.goToFunction({ guid: '44444444dddd', blueprint_guid: 'gone' })
  expect(openWindow).toHaveBeenCalledTimes(1)
  expect(localStorage.getItem(KEY)).toBe('33333333cccc')
})

test.each<[string, guid: string, blueprint: string, inNewWindow: boolean, way: string]>([
  ['here', ONE._meta.guid, 'bp', false, 'focus'],
  ['here, with Ctrl', ONE._meta.guid, 'bp', true, 'bp?a=11111111'],
  ['on another blueprint', '33333333cccc', 'other', false, 'other?a=33333333'],
  ['removed from this one', '33333333cccc', 'bp', false, 'notice'],
  ['of no blueprint', '33333333cccc', '', false, 'notice'],
  ['made and removed again without a save', UNDRAWN._meta.guid, 'bp', false, 'notice'],
])('from a list a press leads to a block %s', (_, guid, blueprint_guid, inNewWindow, way) => {
  const { blocks, focusAction, notify, openWindow, navigation } = setUp()
  blocks.put([ONE, UNDRAWN])
  const isHere = navigation.goToBlock({ guid, blueprint_guid }, inNewWindow)
  const window = openWindow.mock.calls.map(([address]) => address.split('/').at(-1))
  const focused = focusAction.mock.calls.map(() => 'focus')
  expect([isHere, ...focused, ...window, ...notify.mock.calls.map(() => 'notice')]).toEqual([way === 'focus', way])
})

test('a full storage keeps nobody from going to a function', async () => {
  const setItem = () => {
    throw new Error('full')
  }
  const { openWindow, navigation } = setUp('', { getItem: () => null, removeItem() {}, setItem })
  await navigation.goToFunction({ guid: '33333333cccc', blueprint_guid: 'other' })
  expect(openWindow).toHaveBeenCalledTimes(1)
})

test.each([
  ['a function', { function: { _meta: { guid: 'f' }, blueprint_guid: 'bp' } }, { guid: 'f', blueprint_guid: 'bp' }],
  ['an older endpoint', { api: { action_guid: 'e' } }, { guid: 'e' }],
  ['a page', { page: { action_guid: 'p' } }, { guid: 'p' }],
  ['a value', { type: 'value_use_reference', value: 'total' }, { guid: 'source' }],
  ['nothing', {}, null],
])('a block stands for %s', (_, fields, expected) => {
  const source = block('source', { type: 'value_define_reference', value: 'total' })
  expect(referenceOf(block('a', fields), [source])).toEqual(expected)
})
