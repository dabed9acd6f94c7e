import { expect, it } from 'vitest'
import { ref } from 'vue'
import { createBlocks } from '../blocks'
import { createPopups, type PopupRequest } from './popups'

const json: PopupRequest = { type: 'actionJSON', open: true }
const name: PopupRequest = { type: 'functionname', open: true }

it.each<[string, { isReadOnly?: boolean; isEditor?: boolean }, PopupRequest[], string[]]>([
  ['opens several of one block', {}, [name, json], ['functionname', 'actionJSON']],
  ['closes by the same control', {}, [name, { type: 'functionname', open: 'toggle' }], []],
  ['closes without a word', {}, [name, json, { type: 'functionname' }], ['actionJSON']],
  ['opens nothing that is not there', {}, [{ type: 'functionEvent', open: true }], []],
  ['shows only the record where nothing can be changed', { isReadOnly: true }, [name, json], ['actionJSON']],
  ['shows nothing to those who may not edit', { isEditor: false }, [name, json], []],
])('%s', (_, { isReadOnly = false, isEditor = true }, requests, open) => {
  const popups = createPopups({
    blocks: createBlocks(),
    isReadOnly: ref(isReadOnly) as never,
    isEditor: () => isEditor,
    canvas: { gestures: [], layers: [] },
  })
  for (const request of requests) popups.togglePopup('a', request)
  expect([...(popups.open.get('a')?.keys() ?? [])]).toEqual(open)
})
