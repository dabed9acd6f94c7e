// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createApp, h, nextTick, shallowRef } from 'vue'
import LayoutBar from './LayoutBar.vue'
import type { LayoutBarRecord } from './records'

const QUIET: LayoutBarRecord = {
  state: 'result',
  target: { mode: 'tidy', kind: 'blueprint', scope: [] },
  headline: 'Tidied 2 blocks.',
  notes: [],
  retry: false,
  transactionId: null,
  unwired: null,
}
const UNWIRED = { text: '2 blocks are wired to nothing.', guids: ['a', 'b'], frames: [] }

beforeEach(() => void vi.useFakeTimers())
let unmount = () => {}
afterEach(() => {
  unmount()
  vi.useRealTimers()
})

function mount(first: LayoutBarRecord) {
  const bar = shallowRef(first)
  const [onClose, onDeleteUnwired] = [vi.fn(), vi.fn()]
  const app = createApp(() => h(LayoutBar, { bar: bar.value, onClose, onDeleteUnwired }))
  const root = document.body.appendChild(document.createElement('div'))
  app.mount(root)
  unmount = () => app.unmount()
  const buttons = () => [...root.querySelectorAll('button')].map(({ textContent }) => textContent.trim())
  const click = async (text: string, detail = 1) => {
    const button = [...root.querySelectorAll('button')].find(({ textContent }) => textContent.trim() === text)
    button!.dispatchEvent(new MouseEvent('click', { detail, bubbles: true }))
    await nextTick()
  }
  return { bar, onClose, onDeleteUnwired, buttons, click, section: root.querySelector('section')! }
}

test('a result that asks for nothing goes after ten seconds without the pointer on it', () => {
  const { onClose, section } = mount(QUIET)
  vi.advanceTimersByTime(9000)
  section.dispatchEvent(new Event('pointerenter'))
  vi.advanceTimersByTime(60_000)
  section.dispatchEvent(new Event('pointerleave'))
  vi.advanceTimersByTime(9999)
  expect(onClose).not.toHaveBeenCalled()
  vi.advanceTimersByTime(1)
  expect(onClose).toHaveBeenCalledOnce()
})

test.each<Partial<LayoutBarRecord>>([
  { notes: ['1 block could not be moved.'] },
  { unwired: UNWIRED },
  { retry: true },
  { state: 'preview' },
])('with %j it stays', (fields) => {
  const { onClose } = mount({ ...QUIET, ...fields })
  vi.advanceTimersByTime(60_000)
  expect(onClose).not.toHaveBeenCalled()
})

test('blocks are deleted after a question, which a newer result withdraws', async () => {
  const { bar, buttons, click, onDeleteUnwired } = mount({ ...QUIET, unwired: UNWIRED })
  await click('Delete 2')
  expect(buttons()).toEqual(['', 'Keep them', 'Delete'])
  bar.value = { ...bar.value }
  await nextTick()
  expect(buttons()).toEqual(['', 'Show', 'Delete 2'])
  await click('Delete 2')
  // The second press of a double click has not read the question.
  await click('Delete', 2)
  expect(onDeleteUnwired).not.toHaveBeenCalled()
  await click('Delete')
  expect(onDeleteUnwired).toHaveBeenCalledOnce()
})
