import { expect, it } from 'vitest'
import { nextTick, ref, shallowReactive } from 'vue'
import { createBlocks } from '../ground/blocks'
import { block } from '../ground/test-blocks'
import { createPopups, type PopupRequest } from './popups'

const json: PopupRequest = { type: 'actionJSON', open: true }
const name: PopupRequest = { type: 'functionname', open: true }

const setUp = ({
  isReadOnly = false,
  isEditor = true,
  blocks = createBlocks(),
  typedBefore = new Map<string, unknown>(),
  notices = [] as string[],
} = {}) =>
  createPopups({
    blocks,
    isReadOnly: ref(isReadOnly) as never,
    isEditor: () => isEditor,
    username: () => 'demo',
    drafts: { typedBefore, dropTyped: (place) => void typedBefore.delete(place) },
    notify: ({ text = '' }) => void notices.push(text),
    canvas: { gestures: [], layers: [] },
  })
const typesOf = ({ open }: ReturnType<typeof setUp>) => [...(open.get('a')?.keys() ?? [])]

it.each<[string, { isReadOnly?: boolean; isEditor?: boolean }, PopupRequest[], string[]]>([
  ['opens several of one block', {}, [name, json], ['functionname', 'actionJSON']],
  ['closes by the same control', {}, [name, { type: 'functionname', open: 'toggle' }], []],
  ['closes without a word', {}, [name, json, { type: 'functionname' }], ['actionJSON']],
  ['opens nothing that is not there', {}, [{ type: 'functionEvent', open: true }], []],
  ['shows only the record where nothing can be changed', { isReadOnly: true }, [name, json], ['actionJSON']],
  ['shows nothing to those who may not edit', { isEditor: false }, [name, json], []],
])('%s', (_, rights, requests, open) => {
  const popups = setUp(rights)
  for (const request of requests) popups.togglePopup('a', request)
  expect(typesOf(popups)).toEqual(open)
})

it('asks about a new block one after another', () => {
  const popups = setUp()
  popups.askInTurn('a', ['notBuilt', 'functionname', 'storages'])
  const asked = [typesOf(popups)]
  for (const type of ['functionname', 'storages']) {
    popups.togglePopup('a', { type })
    asked.push(typesOf(popups))
  }
  expect(asked).toEqual([['functionname'], ['storages'], []])
})

it('goes with its block when the operator removes that', () => {
  const blocks = createBlocks()
  blocks.put([block('a')])
  const popups = setUp({ blocks })
  popups.togglePopup('a', name)
  blocks.put([block('a', { is_removed: true, modified_user: 'ines' })])
  expect(typesOf(popups)).toEqual(['functionname'])
  blocks.put([block('a', { is_removed: true, modified_user: 'demo' })])
  expect(typesOf(popups)).toEqual([])
})

it('a popup with typed text is open again after a crash; where its block has gone, the text is offered', async () => {
  const blocks = createBlocks()
  blocks.put([block('a')])
  const typedBefore = shallowReactive(new Map<string, unknown>())
  const notices: string[] = []
  const popups = setUp({ blocks, typedBefore, notices })
  const fields = [{ at: 0, was: '', now: 'ten minutes of text' }]
  typedBefore.set('popup a functionname', { guid: 'a', type: 'functionname', fields })
  typedBefore.set('popup b functionname', { guid: 'b', type: 'functionname', fields })
  await nextTick()
  expect([typesOf(popups), popups.open.size]).toEqual([['functionname'], 1])
  expect(notices).toEqual([expect.stringContaining('ten minutes of text')])
})
