import { expect, test } from 'vitest'
import { parseKeys } from './shortcuts'

test.each([
  ['Mod+N', { key: 'n', mod: true, shift: false, alt: false }],
  ['Mod+Comma', { key: ',', mod: true, shift: false, alt: false }],
  ['CmdOrCtrl+Shift+F', { key: 'f', mod: true, shift: true, alt: false }],
  ['Mod+Plus', { key: '=', mod: true, shift: false, alt: false }],
  ['F11', { key: 'f11', mod: false, shift: false, alt: false }],
])('%s', (keys, pressed) => {
  expect(parseKeys(keys)).toMatchObject(pressed)
})
