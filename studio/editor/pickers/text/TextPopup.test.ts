// @vitest-environment happy-dom
import { expect, it } from 'vitest'
import { createApp } from 'vue'
import type { Editor } from '../../editor'
import { block } from '../../ground/test-blocks'
import { EDITOR } from '../../use-editor'
import TextPopup from './TextPopup.vue'

it('a block that opens a modal shows how that is explained by now, saved or not', async () => {
  const action = block('a', { modal: { _meta: { guid: 'm' } } })
  const type = 'state_flow_modal'
  const modal = { _meta: { guid: 'm' }, type, unsaved: { type, description: 'Asks for the address.' } }
  const app = createApp(TextPopup, { action, type: 'modalDescription' })
  app.provide(EDITOR, {
    cluster: { request: async () => modal },
    state: {},
    blocks: { records: new Map([['a', action]]) },
  } as unknown as Editor)
  const place = document.body.appendChild(document.createElement('div'))
  app.mount(place)
  await expect.poll(() => place.querySelector('textarea')!.value).toBe('Asks for the address.')
  app.unmount()
})

it.each([
  ['version', 'v1', true],
  ['apiDocumentation', 'Takes orders.\nSince May.', false],
])('the first key replaces what stands in "%s": %s', (type, text, isSelected) => {
  const place = document.body.appendChild(document.createElement('div'))
  const app = createApp(TextPopup, { type, action: block('a', { version: text, description: text }) })
  app.provide(EDITOR, { blocks: { records: new Map() } } as unknown as Editor)
  app.mount(place)
  const { selectionStart, selectionEnd } = place.querySelector<HTMLInputElement>('.field > input, textarea')!
  expect(selectionEnd! - selectionStart!).toBe(isSelected ? text.length : 0)
  app.unmount()
})
