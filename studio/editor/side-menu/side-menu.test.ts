import { createEventhub } from '#core/eventhub'
import { expect, test, vi } from 'vitest'
import { createState } from '../state'
import { CANVAS_SETTINGS, labelOf } from './canvas-settings'
import { ENTRIES, productionAddress } from './entries'
import { createSideMenu } from './side-menu'

test.each([
  ['background', null, 'Grey'],
  ['background', 'C900', 'Black'],
  ['background', 'pink', 'Grey'],
  ['snapping', null, 'On'],
  ['snapping', '1', 'Off'],
  ['snapping', 'nonsense', 'On'],
  ['blur', null, 'On'],
  ['urltooltip', 'off', 'Off'],
  ['block', null, 'Normal'],
])('%s, stored as %s, is %s', (name, stored, label) => {
  const setting = CANVAS_SETTINGS.find((row) => row.name === name)!
  expect(labelOf(setting, setting.read(stored))).toBe(label)
})

test('the menu and the explorer are never open together', () => {
  const hub = createEventhub()
  const closeExplorer = vi.fn<() => void>()
  hub.on('bp:explorer:close', closeExplorer)
  const menu = createSideMenu({ hub })
  hub.emit('bp:menu:toggle')
  expect([menu.active.value, closeExplorer.mock.calls.length]).toEqual([true, 1])
  hub.emit('bp:menu:close')
  expect(menu.active.value).toBe(false)
  menu.dispose()
})

test('production is looked at where something runs there, and changed by nobody', () => {
  const entry = ENTRIES.find(({ text }) => text === 'View Production')
  const editor = createState(false)
  const blueprint = { _meta: { guid: 'bp' }, tags: [] }
  editor.state.blueprint = blueprint
  expect(entry!.shown(editor)).toBeFalsy()
  editor.state.blueprint = { ...blueprint, last_deploy: 1 }
  expect(entry!.shown(editor)).toBeTruthy()
  expect(productionAddress('http://studio/c/blueprints/view/bp?a=1')).toMatch(/\?a=1&production=true$/)
  expect(createState(false, true).isReadOnly.value).toBe(true)
})
