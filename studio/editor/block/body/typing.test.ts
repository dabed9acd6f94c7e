// @vitest-environment happy-dom
import type { Notice } from '#core/notices/notify'
import { createApp, defineComponent, h, nextTick } from 'vue'
import { afterEach, expect, test } from 'vitest'
import { createBlocks } from '../../ground/blocks'
import type { ActionRecord } from '../../model/records'
import { valueBox } from '../../model/value-box'
import { block } from '../../ground/test-blocks'
import { EDITOR } from '../../use-editor'
import CommentThread from './CommentThread.vue'
import PinLiteral from './PinLiteral.vue'
import ValueEditor from './ValueEditor.vue'

let unmount = () => {}
afterEach(() => (unmount(), localStorage.clear()))

/** One block with a pin that holds 7 and a box that holds "old". */
function setUp(canEdit = true) {
  const blocks = createBlocks()
  blocks.put([block('a', { value: 'old', in_pins: [{ in_id: 'limit', value: 7 }] })])
  const notices: string[] = []
  const writes: unknown[] = []
  const updateActionWithData = (changed: ActionRecord) => {
    writes.push(changed.in_pins[0]?.value, changed.value)
    blocks.put([changed])
    return true
  }
  const Body = defineComponent(() => () => {
    const action = blocks.map.get('a')!
    const [literal] = action.in_pins
    return [
      literal && h(PinLiteral, { action, pin: { id: 'limit', type: 'number' }, value: literal.value }),
      h(ValueEditor, { action, box: valueBox(action, {}, { in: 0, out: 1 })! }),
      h(CommentThread, { action }),
    ]
  })
  const app = createApp(Body)
  const drafts = {
    updateActionWithData,
    keepField() {},
    dropField() {},
    typedBefore: new Map(),
    keepTyped() {},
    dropTyped() {},
    leaveTyped() {},
  }
  const presence = { typedInto() {} }
  const notify = ({ text }: Notice) => notices.push(text!)
  const editor = { blocks, drafts, presence, notify, username: () => 'robin', canEdit: () => canEdit, setHelpText() {} }
  app.provide(EDITOR, editor as never)
  const page = document.body.appendChild(document.createElement('div'))
  app.mount(page)
  unmount = () => (app.unmount(), page.remove())

  async function type(field: HTMLInputElement, text: string, key?: string): Promise<void> {
    field.focus()
    field.value = text
    field.dispatchEvent(new Event('input'))
    if (key) field.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }))
    await nextTick()
  }
  return {
    blocks,
    notices,
    writes,
    page,
    type,
    async open(): Promise<HTMLInputElement> {
      page.querySelector<HTMLElement>('.literal')!.click()
      await nextTick()
      return page.querySelector<HTMLInputElement>('input.literal')!
    },
    box: page.querySelector<HTMLInputElement>('textarea')!,
  }
}

test('a wrong text is explained where it is typed, and what was there stays', async () => {
  const { open, type, page, writes, notices } = setUp()
  const field = await open()
  await type(field, '<5>', 'Enter')
  expect([page.querySelector('[role=alert]')?.textContent, field.value]).toEqual(['This pin holds a number.', '<5>'])
  field.blur()
  await nextTick()
  expect([page.querySelector('.literal')?.textContent, writes]).toEqual(['7', []])
  expect(notices).toEqual(['"<5>" was not taken. This pin holds a number.'])
})

test.each([
  ['Enter', ' 42 ', [42, 'old']],
  ['Tab', '42', [42, 'old']],
  ['Enter', ' 7 ', []],
  ['Escape', '42', []],
])('%s after %j', async (key, text, written) => {
  const { open, type, writes, page } = setUp()
  const field = await open()
  await type(field, text, key)
  if (key === 'Tab') field.blur()
  await nextTick()
  expect([writes, page.querySelector('input.literal')]).toEqual([written, null])
})

test('what is typed outlives a change by somebody else, and the block leaving the view', async () => {
  const { blocks, box, type, writes } = setUp()
  await type(box, 'new')
  blocks.put([{ ...blocks.records.get('a')!, value: 'theirs', in_pins: [] }])
  await nextTick()
  expect(box.value).toBe('new')
  unmount()
  expect(writes).toEqual([undefined, 'new'])
})

test('a field that was only entered gives nobody their old value back', async () => {
  const { blocks, open, box, writes } = setUp()
  const theirs = async (change: Partial<ActionRecord>) => {
    blocks.put([{ ...blocks.records.get('a')!, ...change }])
    await nextTick()
  }
  box.focus()
  await theirs({ value: 'theirs' })
  expect(box.value).toBe('theirs')
  const field = await open()
  await theirs({ in_pins: [{ in_id: 'limit', value: 8 }] })
  field.blur()
  expect(writes).toEqual([])
})

test('who may not edit gets no field', async () => {
  const { open, box, page } = setUp(false)
  expect([await open(), box.readOnly, page.querySelector('.thread > input')]).toEqual([null, true, null])
})

test.each([
  ['removed, and what was typed keeps it', { in_pins: [], is_removed: true }, [42, 'old'], []],
  ['without the value now, and what was typed is told', { in_pins: [] }, [], [expect.stringContaining('“42”')]],
])('the block of a pin that is typed into is %s', async (_, change, written, told) => {
  const { blocks, open, type, writes, notices } = setUp()
  await type(await open(), '42')
  blocks.put([{ ...blocks.records.get('a')!, ...change }])
  await nextTick()
  expect([writes, notices]).toEqual([written, told])
})
