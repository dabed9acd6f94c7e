import { expect, it } from 'vitest'
import { ref } from 'vue'
import { createBlocks } from '../blocks'
import { createPopups, type PopupRequest } from './popups'

const json: PopupRequest = { type: 'actionJSON', open: true }
const name: PopupRequest = { type: 'functionname', open: true }

const setUp = (isReadOnly = false, isEditor = true) =>
  createPopups({
    blocks: createBlocks(),
    isReadOnly: ref(isReadOnly) as never,
    isEditor: () => isEditor,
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
])('%s', (_, { isReadOnly = false, isEditor = true }, requests, open) => {
  const popups = setUp(isReadOnly, isEditor)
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
