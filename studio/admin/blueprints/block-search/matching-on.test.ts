import { expect, test } from 'vitest'
import { matchingOn } from './matching-on'

test('tells each place once, also within lists, and takes no number for a text', () => {
  const block = {
    event: 'New ORDER',
    value: 'order',
    default_value: 'order',
    label: 1,
    storages: ['stock', 'orders'],
    l10n: [{ url: 'shop' }, null, { url: 'order/:id' }],
    function: null,
    styling: 'order',
    custom_pins: {},
  }
  expect(matchingOn(block, 'order')).toEqual(['event', 'value', 'storage', 'l10n'])
  expect([matchingOn(block, '1'), matchingOn(block, '')]).toEqual([[], []])
})
