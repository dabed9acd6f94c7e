// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createApp, nextTick, type App } from 'vue'
import { eventhub } from '../events/eventhub'
import ModalsConfirmDelete, { type ConfirmDeleteRequest } from './ModalsConfirmDelete.vue'

let app: App
let answers: unknown[][]
const keep = (name: string) => (request: unknown) => void answers.push([name, request])
const confirmed = keep('confirm')
const cancelled = keep('cancel')

beforeEach(() => {
  answers = []
  document.body.innerHTML = '<button id="opener"></button><div id="app"></div>'
  document.getElementById('opener')!.focus()
  app = createApp(ModalsConfirmDelete)
  app.mount('#app')
  eventhub.on('confirm-delete:confirm', confirmed)
  eventhub.on('confirm-delete:cancel', cancelled)
})
afterEach(() => {
  app.unmount()
  eventhub.off('confirm-delete:confirm', confirmed)
  eventhub.off('confirm-delete:cancel', cancelled)
})

const dialog = () => document.querySelector('[role=alertdialog]')
const buttons = () => [...document.querySelectorAll<HTMLButtonElement>('.modal button')]
async function ask(request: ConfirmDeleteRequest): Promise<void> {
  eventhub.emit('confirm-delete:active', request)
  await nextTick()
}
async function press(key: string, options: KeyboardEventInit = {}): Promise<void> {
  const event = new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true, ...options })
  document.activeElement!.dispatchEvent(event)
  await nextTick()
  await nextTick()
}

test('says what it was asked to say, or the usual words', async () => {
  await ask({})
  expect(dialog()!.textContent).toMatch(/Remove item.*Are you sure you want to remove this item\?.*Cancel.*Remove/s)
  expect(dialog()!.querySelector('.fa-trash')).not.toBe(null)
  await ask({ confirm_title: 'Reset', confirm_text: 'All of it?', confirm_icon: 'fa-undo', confirm_button: 'Do it' })
  expect(dialog()!.textContent).toMatch(/Reset.*All of it\?.*Cancel.*Do it/s)
})

test.each([
  { how: 'Escape', keys: ['Escape'], answer: 'cancel' },
  { how: 'Enter', keys: ['Enter'], answer: 'confirm' },
  { how: 'Enter on the other button', keys: ['Tab', 'Tab', 'Enter'], answer: 'confirm' },
])('$how answers "$answer" with the same request, and gives the focus back', async ({ keys, answer }) => {
  const request = { guid: 'x' }
  await ask(request)
  for (const key of keys) await press(key)
  expect(answers).toEqual([[answer, request]])
  expect(answers[0]![1]).toBe(request)
  expect(dialog()).toBe(null)
  expect(document.activeElement!.id).toBe('opener')
})

test('neither Enter on Cancel nor an Enter still held down from the page removes anything', async () => {
  await ask({})
  await press('Enter', { repeat: true })
  await press('Tab')
  expect(document.activeElement).toBe(buttons()[0])
  await press('Enter')
  expect(answers).toEqual([])
})

test('a question asked in answer to the first one is shown', async () => {
  const askNext = () => eventhub.emit('confirm-delete:active', { confirm_title: 'And the blocks?' })
  eventhub.on('confirm-delete:confirm', askNext)
  await ask({})
  buttons()[1]!.click()
  await nextTick()
  await nextTick()
  eventhub.off('confirm-delete:confirm', askNext)
  expect(dialog()!.textContent).toContain('And the blocks?')
  expect(dialog()!.contains(document.activeElement)).toBe(true)
})
