import { expect, it, vi } from 'vitest'
import { rowsOf } from '../choice/rows-of'
import { devicePicks } from './devices'

const lamp = { id: 'l1', name: 'Lamp', room: 'Hall', type: 'light', available: true }
const bare = { id: 'x9', native_id: '0x9', type: 'sensor', manufacturer: 'Acme' }

it.each([
  ['', '', ['Lamp ✓', 'Lamp ✓', '0x9']],
  ['hall', '', ['Lamp ✓']],
  ['ACME', '', ['0x9']],
  ['', 'sensor', ['Lamp ✓', '0x9']],
])('typing "%s" where "%s" is wanted: %j', (text, kind, rows) => {
  expect(
    rowsOf(
      devicePicks([lamp, bare], text, { kind, current: lamp }, () => {}),
      'nothing',
    ),
  ).toEqual(rows)
})

it('the same device again takes it away; one without a name keeps another', () => {
  const choose = vi.fn()
  const [, own, other] = devicePicks([lamp, bare], '', { kind: '', current: lamp }, choose)
  own!.choose()
  other!.choose()
  expect(choose.mock.calls).toEqual([[undefined], [{ id: 'x9', name: '0x9', room: '', type: 'sensor' }]])
  expect(other!.text).toBe('Acme · not responding')
})
