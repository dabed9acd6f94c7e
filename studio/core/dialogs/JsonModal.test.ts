// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createApp, h, nextTick, type App } from 'vue'
import { eventhub } from '../events/eventhub'
import { highlightJson } from '../text/json-highlight'
import DialogFrame from './DialogFrame.vue'
import JsonModal, { type JsonModalRequest } from './JsonModal.vue'

let app: App
beforeEach(() => {
  app = createApp(JsonModal)
  app.mount(document.body.appendChild(document.createElement('div')))
})
afterEach(() => {
  app.unmount()
  document.body.replaceChildren()
})

async function open(request: JsonModalRequest) {
  eventhub.emit('json-modal:open', request)
  await nextTick()
  const part = (selector: string) => document.querySelector(selector)?.textContent
  return [part('h2'), part('pre')]
}

test('shows any data but none, as text and never as markup', async () => {
  expect(await open({})).toEqual([undefined, undefined])
  expect(await open({ title: 'Row JSON', data: null })).toEqual([undefined, undefined])
  expect(await open({ data: false })).toEqual(['JSON Viewer', 'false'])
  expect(await open({ title: 'Row JSON', data: 'a "b"' })).toEqual(['Row JSON', '"a \\"b\\""'])
  const row = { 'a<b': ['<img src=x onerror=alert(1)> &amp; "true"', -1.5e-7, null, true] }
  expect(await open({ data: row })).toEqual(['JSON Viewer', JSON.stringify(row, null, 2)])
  expect(document.querySelector('img')).toBeNull()
  const kinds = [...document.querySelectorAll('pre span')].map((span) => span.className)
  expect(kinds).toEqual(['json-key', 'json-text', 'json-number', 'json-word', 'json-word'])
})

test('closes on Escape and beside the viewer; what lies above or below has an Escape of its own', async () => {
  const closeBelow = vi.fn()
  const below = createApp(() => h(DialogFrame, { label: 'below', onClose: closeBelow }))
  const openAfter = async (event: Event, target: Element) => {
    target.dispatchEvent(event)
    await nextTick()
    return document.querySelector('pre') !== null
  }
  const press = () => new MouseEvent('mousedown', { bubbles: true })
  const escape = () => new KeyboardEvent('keydown', { key: 'Escape', bubbles: true })
  await open({ data: 1 })
  expect(await openAfter(press(), document.querySelector('pre')!)).toBe(true)
  expect(await openAfter(press(), document.querySelector('.scrim')!)).toBe(false)
  await open({ data: 1 })
  const above = document.body.appendChild(document.createElement('div'))
  above.setAttribute('aria-modal', 'true')
  expect(await openAfter(escape(), above)).toBe(true)
  above.remove()
  const place = document.createElement('div')
  document.body.prepend(place)
  below.mount(place)
  expect(await openAfter(escape(), document.body)).toBe(false)
  expect(closeBelow).not.toHaveBeenCalled()
  await openAfter(escape(), document.body)
  expect(closeBelow).toHaveBeenCalledOnce()
  below.unmount()
})

test('has the keyboard while it stands, and gives it back', async () => {
  const row = document.body.appendChild(document.createElement('button'))
  row.focus()
  await open({ data: 1 })
  expect(document.querySelector('.modal')!.contains(document.activeElement)).toBe(true)
  document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }))
  await nextTick()
  expect(document.activeElement).toBe(row)
})

test('copies the text, and says so for two seconds', async () => {
  vi.useFakeTimers()
  const writeText = vi.spyOn(navigator.clipboard, 'writeText').mockRejectedValue(new Error('refused'))
  await open({ data: { a: 1 } })
  const button = document.querySelector('button')!
  button.click()
  await vi.advanceTimersByTimeAsync(1999)
  expect(button.textContent).toContain('Copied!')
  await vi.advanceTimersByTimeAsync(1)
  expect(button.textContent).not.toContain('Copied!')
  expect(writeText).toHaveBeenCalledWith('{\n  "a": 1\n}')
  vi.useRealTimers()
})

test('a text too long for the highlighter is shown without colours', () => {
  const json = JSON.stringify('\n'.repeat(300_000))
  expect(highlightJson(json) === json).toBe(true)
})
