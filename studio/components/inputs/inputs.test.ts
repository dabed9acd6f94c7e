// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createApp, h, nextTick, reactive, type App, type Component } from 'vue'
import SecretInput from './SecretInput.vue'
import UtilsCheckbox from './UtilsCheckbox.vue'
import UtilsDatalist from './UtilsDatalist.vue'

const EVENTS = ['onChange', 'onEnter', 'onSelect', 'onUpdate:modelValue']
// The tests' own browser can't show popovers.
HTMLElement.prototype.showPopover = () => {}

let app: App
let heard: unknown[][]

function mount(component: Component, props: Record<string, unknown>): void {
  const hear = (name: string) => [name, (...args: unknown[]) => void heard.push([name, ...args])]
  const listeners = Object.fromEntries(EVENTS.map(hear))
  app = createApp(() => h(component, { ...listeners, ...props }))
  app.mount('#app')
}

beforeEach(() => {
  vi.useFakeTimers()
  document.body.innerHTML = '<div id="app"></div>'
  heard = []
})
afterEach(() => {
  app.unmount()
  vi.useRealTimers()
})

test('a switch reports the half that was pressed, also the one that shows', () => {
  mount(UtilsCheckbox, { checked: false, isSettings: true })
  const halves = [...document.querySelectorAll<HTMLElement>('button')]
  const shown = halves.map((half) => [half.textContent!.trim(), half.getAttribute('aria-checked')])
  expect(shown).toEqual([
    ['Yes', 'false'],
    ['No', 'true'],
  ])
  for (const half of halves) half.click()
  expect(heard).toEqual([
    ['onChange', true],
    ['onChange', false],
  ])
})

const LIST = ['String', 'storage', '', 'Stack']
const input = () => document.querySelector<HTMLInputElement>('[role=combobox]')!
const completion = () => document.querySelector<HTMLInputElement>('.ghost')!.value
const entries = () => [...document.querySelectorAll<HTMLElement>('li')]
const texts = () => entries().map((entry) => entry.textContent)

async function press(key: string): Promise<void> {
  input().dispatchEvent(new KeyboardEvent('keyup', { key }))
  await nextTick()
}
async function type(text: string): Promise<void> {
  input().value = text
  input().dispatchEvent(new Event('input'))
  await press(text.at(-1) ?? 'Backspace')
}
async function leave(): Promise<void> {
  input().blur()
  vi.advanceTimersByTime(100)
  await nextTick()
}
/** Binds the value as a page does: what is typed comes back as the value. */
function mountBound(props: object = {}): { modelValue: string } {
  const bound = reactive({ modelValue: '' })
  const update = (text: string) => {
    heard.push(['onUpdate:modelValue', text])
    bound.modelValue = text
  }
  const all = {
    list: LIST,
    get modelValue() {
      return bound.modelValue
    },
    'onUpdate:modelValue': update,
    ...props,
  }
  mount(UtilsDatalist, all)
  return bound
}

test('the datalist offers everything first, then what goes on as typed', async () => {
  mountBound({ modelValue: 'sto' })
  input().focus()
  await nextTick()
  expect(texts()).toEqual(['String', 'storage', 'Stack'])
  await press('Tab') // released in the field that it led to
  expect(texts()).toEqual(['String', 'storage', 'Stack'])
  await type('st')
  expect([completion(), texts()]).toEqual(['string', ['String', 'storage', 'Stack']])
  await type('STACK')
  expect(texts()).toEqual(['Stack'])
  await type('x')
  expect([completion(), texts()]).toEqual(['', []])
})

test.each([
  ['below its field', 300, 336],
  ['above it, where the window ends below', window.innerHeight - 32, window.innerHeight - 36],
])('the list opens %s', async (_, top, expected) => {
  mountBound()
  vi.spyOn(input(), 'getBoundingClientRect').mockReturnValue(new DOMRect(0, top, 200, 32))
  input().focus()
  await nextTick()
  expect(document.querySelector<HTMLElement>('.menu')!.style.top).toBe(`${expected}px`)
})

test('Enter tells the text as typed, then takes the completion', async () => {
  mountBound()
  input().focus()
  await type('sto')
  heard = []
  await press('Enter')
  expect(heard).toEqual([
    ['onEnter', 'sto'],
    ['onUpdate:modelValue', 'storage'],
    ['onSelect', 'storage'],
  ])
  expect([input().value, texts()]).toEqual(['storage', []])
})

test.each([
  ['Enter', 'storage'],
  ['Tab', 'storage'],
  ['', 'String'],
])('the entry that the arrow keys mark is taken by Enter and Tab only: %s', async (key, chosen) => {
  mountBound({ modelValue: 'String' })
  input().focus()
  await nextTick()
  for (const down of ['ArrowDown', 'ArrowDown', key]) input().dispatchEvent(new KeyboardEvent('keydown', { key: down }))
  if (key === 'Enter') await press(key)
  else await leave()
  expect(heard.at(-1)).toEqual(['onSelect', chosen])
})

test.each([
  [{ modelValue: 'Stack' }, 'Stack', ['onSelect', 'Stack']],
  [{ modelValue: '' }, '', ['onSelect']],
  [{ modelValue: '', allowcustom: true }, 'xyz', ['onSelect', 'xyz']],
])('leaving with an unknown text: %j', async (props, kept, last) => {
  mount(UtilsDatalist, { list: LIST, ...props })
  input().focus()
  await type('xyz')
  await leave()
  expect(input().value).toBe(kept)
  expect(heard.at(-1)).toEqual(last)
})

test('a press on an entry chooses it at once, and leaving says it once more', async () => {
  mountBound()
  input().focus()
  await type('s')
  heard = []
  entries()[2]!.dispatchEvent(new MouseEvent('mousedown', { bubbles: true }))
  const picked = [
    ['onUpdate:modelValue', 'Stack'],
    ['onSelect', 'Stack'],
  ]
  expect(heard).toEqual(picked)
  await leave()
  expect(heard).toEqual([...picked, ...picked])
})

test('a custom text survives Tab, and a value set by the page replaces an old completion', async () => {
  const bound = mountBound({ allowcustom: true })
  bound.modelValue = 'sto'
  await nextTick()
  input().focus()
  await press('Tab')
  await leave()
  expect(heard.at(-1)).toEqual(['onSelect', 'sto'])
  input().focus()
  await type('str')
  bound.modelValue = 'other'
  await nextTick()
  await leave()
  expect(heard.at(-1)).toEqual(['onSelect', 'other'])
})

test('a secret is hidden until it is asked for, and typed all the same', async () => {
  mount(SecretInput, { modelValue: 'pa55', name: 'auth_2fa_sms_token' })
  const input = document.querySelector('input')!
  const eye = document.querySelector('button')!
  expect([input.type, input.name, eye.title]).toEqual(['password', 'auth_2fa_sms_token', 'Show'])
  input.value = 'pa56'
  input.dispatchEvent(new Event('input'))
  expect(heard).toEqual([['onUpdate:modelValue', 'pa56']])
  eye.click()
  await nextTick()
  // The browser writes the text of such an input to its profile, unless completing it is off.
  expect([input.type, eye.title, input.getAttribute('autocomplete')]).toEqual(['text', 'Hide', 'off'])
})
