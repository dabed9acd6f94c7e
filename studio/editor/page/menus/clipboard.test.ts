import { expect, test, vi } from 'vitest'
import { createBlocks } from '../../ground/blocks'
import { createSelection } from '../../ground/selection'
import type { ActionRecord } from '../../model/records'
import { block, type, wire } from '../../ground/test-blocks'
import { createClipboard, type ClipboardOptions } from './clipboard'

const stored = new Map<string, string>()
const storage = {
  getItem: (key: string) => stored.get(key) ?? null,
  setItem: (key: string, text: string) => void stored.set(key, text),
}

/** A window with a blueprint of its own. All windows share the clipboard. */
function setUp(records: readonly ActionRecord[], options: Partial<ClipboardOptions> = {}) {
  const blocks = createBlocks()
  blocks.put(records)
  const selection = createSelection()
  let made = 0
  const storeActions = vi.fn(async (wanted: readonly Partial<ActionRecord>[]) =>
    wanted.map((fields) => {
      if (fields.type === 'refused') return undefined
      const created = { ...fields, _meta: { guid: `new${++made}` } } as ActionRecord
      blocks.put([created])
      return created
    }),
  )
  const updateActions = vi.fn((changed: readonly ActionRecord[]) => (blocks.put(changed), true))
  const clipboard = createClipboard({
    blocks,
    selection,
    storage,
    mayEdit: () => true,
    notify: vi.fn(),
    username: () => 'me',
    types: { types: { value_default: type([], []), refused: type([], []), old: type([], [], { deprecated: true }) } },
    cluster: { request: vi.fn(async () => ({ ...block('f'), is_public: true })) as never },
    canvas: { pointer: { last: null } },
    drafts: { storeActions, updateActions },
    ...options,
  })
  return {
    blocks,
    clipboard,
    storeActions,
    updateActions,
    selection,
    copy(...guids: string[]) {
      selection.select(guids)
      clipboard.copy()
    },
  }
}

const at = (x: number, y: number) => ({ pointer: { last: { point: { x, y } } } }) as ClipboardOptions['canvas']
const literal = { in_id: 'limit', value: 5 }

test('blocks are pasted elsewhere with the wires among them, in one write', async () => {
  const out_pins = [wire('b', 'o', 'i'), wire('c', 'o', 'i')]
  const a = block('a', { position: [100, 200], out_pins, modified_user: 'ines' })
  const b = block('b', { position: [300, 500], in_pins: [wire('a', 'o', 'i'), literal], function_return_guids: ['r'] })
  setUp([a, b, block('c', { in_pins: [wire('a', 'o', 'i')] })]).copy('b', 'a')

  const { clipboard, blocks, storeActions, updateActions, selection } = setUp([], { canvas: at(1000, 2001) })
  await clipboard.paste()
  expect([...blocks.records.values()]).toEqual([
    { ...block('new1'), position: [2201, 1300], in_pins: [literal, wire('new2', 'o', 'i')] },
    { ...block('new2'), position: [2001, 1000], out_pins: [wire('new1', 'o', 'i')] },
  ])
  expect(storeActions.mock.calls[0]![0].filter((sent) => '_meta' in sent || sent.out_pins!.length)).toEqual([])
  expect(updateActions).toHaveBeenCalledOnce()
  expect([...selection.activeActions]).toEqual(['new1', 'new2'])
})

test('no secret is copied, nor pasted from what an older studio has copied', async () => {
  const { copy } = setUp([block('a', { oauth_access_token: 'SECRET', oauth_refresh_token: 'SECRET', label: 'Mail' })])
  copy('a')
  expect(stored.get('blueprint:clipboard')).not.toContain('SECRET')
  stored.set('blueprint:clipboard', JSON.stringify([block('a', { oauth_access_token: 'SECRET', label: 'Mail' })]))
  const { clipboard, blocks } = setUp([])
  await clipboard.paste()
  expect(blocks.records.get('new1')).toEqual({ ...block('new1'), label: 'Mail' })
})

test('a refused block is missing, and nothing is wired to it', async () => {
  const a = block('a', { out_pins: [wire('b', 'o', 'i')] })
  const { copy, clipboard, blocks } = setUp([a, block('b', { type: 'refused', in_pins: [wire('a', 'o', 'i')] })])
  copy('a', 'b')
  await clipboard.paste()
  expect([...blocks.records.keys()]).toEqual(['a', 'b', 'new1'])
  expect(blocks.records.get('new1')!.out_pins).toEqual([])
})

test('a lone frame is copied with what stands in it; what no cluster makes any more is not', async () => {
  const frame = block('frame', { type: 'group', position: [0, 0], width: 300, height: 300 })
  const inside = [block('in', { position: [300, 300] }), block('old', { type: 'old', position: [5, 5] })]
  const { copy } = setUp([frame, ...inside, block('out', { position: [301, 0] })])
  copy('frame')
  const copied = JSON.parse(stored.get('blueprint:clipboard')!) as ActionRecord[]
  expect(copied.map(({ _meta }) => _meta.guid)).toEqual(['frame', 'in'])
})

test.each([
  ['a public one is called from anywhere', { ...block('f'), is_public: true }, true],
  ['a private one only from its own blueprint', block('f'), false],
  ['one that is not there is forgotten', null, false],
])('a pasted call of a function: %s', async (_, found, isKept) => {
  const caller = (guid: string) => block(guid, { function: { _meta: { guid: 'f' }, event: 'pay' } })
  setUp([caller('a'), caller('b')]).copy('a', 'b')
  const request = vi.fn(async () => found)
  const { clipboard, blocks } = setUp([], { cluster: { request: request as never } })
  await clipboard.paste()
  expect([...blocks.records.values()].map((pasted) => 'function' in pasted)).toEqual([isKept, isKept])
  expect(request).toHaveBeenCalledOnce()
})

test('what is no list of blocks is not pasted', async () => {
  const { clipboard, storeActions } = setUp([])
  for (const text of ['{"a":1}', 'not even JSON', '[1, {"type":"x"}]']) {
    stored.set('blueprint:clipboard', text)
    await clipboard.paste()
  }
  expect(storeActions).not.toHaveBeenCalled()
})
