// @vitest-environment happy-dom
import { expect, test } from 'vitest'
import { createLifetime } from '../lifetime'
import { createBlockKeys } from './block-keys'

/**
 * The state is the whole class attribute, so the className that a case expects names the very pin
 * it means.
 */
const pin = (state: string) => `<div class="${state}" bp-pin-drag="in" tabindex="0"></div>`
/**
 * A block that isn't selected stands first and has a button of its own: a search that took no
 * notice of the selection would end at "other".
 */
const selected = (content: string) =>
  `<div class="item"><button class="other"></button></div><div class="item active">${content}</div>`

const setting = '<button class="setting"></button>'

// In the second case the first setting lacks the mark "need" and is passed over. The last case
// strips the word "active", so that neither block is selected.
test.each([
  ['the first open pin', selected(`<button></button>${pin('connected')}${pin('disconnected')}`), 'disconnected'],
  [
    'a setting that is needed',
    selected(`${setting}<button class="setting a"><i class="need"></i></button>${pin('disconnected')}`),
    'setting a',
  ],
  ['the first pin, where all are connected', selected(`<button></button>${pin('connected')}`), 'connected'],
  ['the field of a block without pins', selected('<textarea class="field"></textarea>'), 'field'],
  ['another block, where none is selected', selected('').replace('active', ''), 'other'],
])('from the canvas Tab leads to %s', (_, page, expected) => {
  // The undo button lies outside the blocks, and no case expects Tab to lead there.
  document.body.innerHTML = `${page}<button class="undo"></button>`
  const wiring = { isConnecting: () => false }
  const { nextPin } = createBlockKeys({ wiring, lifetime: createLifetime() } as never)
  expect(nextPin(new KeyboardEvent('keydown', { key: 'Tab' }))?.className).toBe(expected)
})

test('from the canvas Shift+Tab leads to the settings', () => {
  document.body.innerHTML = selected(`${setting}${pin('disconnected')}`)
  const { nextPin } = createBlockKeys({ wiring: { isConnecting: () => false }, lifetime: createLifetime() } as never)
  expect(nextPin(new KeyboardEvent('keydown', { key: 'Tab', shiftKey: true }))?.className).toBe('setting')
})
