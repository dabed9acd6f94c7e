// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import { createApp, h, nextTick, shallowRef, withDirectives } from 'vue'
import { vDialogFocus } from './dialog-focus'
import DialogFrame from './DialogFrame.vue'

test('a dialog that was opened from a menu gives the keyboard back to whoever opened the menu', async () => {
  document.body.innerHTML = '<button id="row"></button><main></main>'
  const shown = shallowRef('')
  const dialog = (name: string) =>
    shown.value === name &&
    withDirectives(h('div', { key: name }, h('button', { 'data-autofocus': '' }, name)), [[vDialogFocus]])
  const app = createApp(() => ['request', 'menu'].map((name) => h('section', [dialog(name)])))
  app.mount('main')
  const row = document.querySelector<HTMLElement>('#row')!
  row.focus()
  const focused: string[] = []
  for (const name of ['menu', 'request', '']) {
    shown.value = name
    await nextTick()
    focused.push(document.activeElement!.textContent || document.activeElement!.id)
  }
  expect(focused).toEqual(['menu', 'request', 'row'])
  app.unmount()
})

test('a dialog keeps the keyboard when what had it goes', async () => {
  document.body.innerHTML = '<button id="row"></button><main></main>'
  const hasFailed = shallowRef(true)
  const app = createApp(() =>
    withDirectives(h('div', { id: 'dialog' }, hasFailed.value ? [h('button', 'Try again')] : []), [[vDialogFocus]]),
  )
  app.mount('main')
  document.querySelector<HTMLElement>('main button')!.focus()
  hasFailed.value = false
  await vi.waitFor(() => expect(document.activeElement!.id).toBe('dialog'))

  // The dialog doesn't take the keyboard from an element outside.
  document.querySelector<HTMLElement>('#row')!.focus()
  hasFailed.value = true
  await nextTick()
  expect(document.activeElement!.id).toBe('row')
  app.unmount()
})

test('a button that is disabled while its work is done has the keyboard again when that was refused', async () => {
  document.body.innerHTML = '<main></main>'
  const isBusy = shallowRef(false)
  const app = createApp(() =>
    withDirectives(h('div', { id: 'dialog' }, [h('button', { id: 'delete', disabled: isBusy.value })]), [
      [vDialogFocus],
    ]),
  )
  app.mount('main')
  document.querySelector<HTMLElement>('#delete')!.focus()
  isBusy.value = true
  // The dialog has the keyboard meanwhile, so that no key reaches the page below.
  await vi.waitFor(() => expect(document.activeElement!.id).toBe('dialog'))
  isBusy.value = false
  await vi.waitFor(() => expect(document.activeElement!.id).toBe('delete'))
  app.unmount()
})

test('Tab stays among what is seen', () => {
  document.body.innerHTML = '<main></main>'
  const app = createApp(() =>
    withDirectives(
      h('div', { id: 'dialog' }, [
        h('input'),
        h('button', { 'data-autofocus': '' }),
        h('button', { style: 'display: none' }),
      ]),
      [[vDialogFocus]],
    ),
  )
  app.mount('main')
  const tab = new KeyboardEvent('keydown', { key: 'Tab', bubbles: true, cancelable: true })
  document.activeElement!.dispatchEvent(tab)
  expect(document.activeElement!.tagName).toBe('INPUT')
  app.unmount()
})

test('Ctrl+A selects the texts of the dialog, not those of the page behind it', () => {
  document.body.innerHTML = '<p>behind</p><main></main>'
  const app = createApp(() => h(DialogFrame, { label: 'Notice' }, () => [h('p', 'in front'), h('input')]))
  app.mount('main')
  const press = () => {
    const event = new KeyboardEvent('keydown', { key: 'a', ctrlKey: true, bubbles: true, cancelable: true })
    document.activeElement!.dispatchEvent(event)
    return event.defaultPrevented
  }
  expect([press(), String(getSelection())]).toEqual([true, 'in front'])
  // A field selects its own text.
  document.querySelector('input')!.focus()
  expect(press()).toBe(false)
  app.unmount()
})

test.each([
  ['Escape closes the upper one first', 'notice'],
  ['the lower one may go by itself', 'question'],
])('a dialog that opens below another one takes nothing from it: %s', async (_, left) => {
  document.body.innerHTML = '<button id="row"></button><main></main>'
  const open = shallowRef(['question'])
  const close = async (name: string) => {
    open.value = open.value.filter((one) => one !== name)
    await nextTick()
  }
  const dialog = (label: string) =>
    open.value.includes(label) && h(DialogFrame, { key: label, label, onClose: () => close(label) })
  const focused = () => document.activeElement!.getAttribute('aria-label') ?? document.activeElement!.id
  const row = document.querySelector<HTMLElement>('#row')!
  row.focus()
  const app = createApp(() => ['notice', 'question'].map((label) => h('section', [dialog(label)])))
  app.mount('main')
  open.value = ['notice', 'question']
  await nextTick()
  expect(focused()).toBe('question')

  const escape = () =>
    document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }))
  if (left === 'notice') escape()
  else await close('notice')
  await nextTick()
  expect([open.value, focused()]).toEqual([[left], left])
  escape()
  await nextTick()
  expect([open.value, focused()]).toEqual([[], 'row'])
  app.unmount()
})
