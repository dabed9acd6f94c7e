// @vitest-environment happy-dom
import { expect, it } from 'vitest'
import { createApp } from 'vue'
import type { Editor } from '../editor'
import { readBlock } from '../model/read-block'
import { EDITOR } from '../use-editor'
import ActionJson from './ActionJson.vue'

it('shows a block as it is stored, also what the studio can make nothing of', () => {
  const stored = { _meta: { guid: 'a' }, type: 'value_default', position: 'nowhere', in_pins: [], out_pins: [] }
  const app = createApp(ActionJson, { action: readBlock(stored)!, type: 'actionJSON' })
  app.provide(EDITOR, { running: { shownValues: new Map() } } as unknown as Editor)
  const place = document.body.appendChild(document.createElement('div'))
  app.mount(place)
  expect(JSON.parse(place.querySelector('pre')!.textContent!)).toEqual(stored)
  app.unmount()
})
