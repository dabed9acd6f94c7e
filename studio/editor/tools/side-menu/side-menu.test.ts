import { createEventhub } from '#core/events/eventhub'
import { expect, test } from 'vitest'
import { createExplorer } from '../explorer/explorer'
import { createState } from '../../ground/state'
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
  const [menu, explorer] = [createSideMenu({ hub }), createExplorer({ hub })]
  const toggled = (['bp:menu:toggle', 'bp:explorer:toggle', 'bp:menu:toggle', 'bp:menu:toggle'] as const).map(
    (event) => {
      hub.emit(event)
      return [menu.active.value, explorer.active.value]
    },
  )
  expect(toggled).toEqual([
    [true, false],
    [false, true],
    [true, false],
    [false, false],
  ])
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
