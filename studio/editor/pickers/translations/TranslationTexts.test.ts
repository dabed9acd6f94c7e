// @vitest-environment happy-dom
import { afterEach, expect, it } from 'vitest'
import { createApp, nextTick } from 'vue'
import type { Editor } from '../../editor'
import type { ActionRecord } from '../../model/records'
import { block } from '../../ground/test-blocks'
import { EDITOR } from '../../use-editor'
import TranslationTexts from './TranslationTexts.vue'

let dispose = () => {}
afterEach(() => dispose())

function open(value: string) {
  const action = block('a', { value })
  const texts: Record<string, string> = { en: 'Track', nl: 'Volg' }
  const written: ActionRecord[] = []
  let isOpen = true
  async function request(method: string, _: string, { body }: { body?: unknown } = {}) {
    if (method === 'GET') return Object.entries(texts).map(([language, value]) => ({ key: 'order', language, value }))
    const { language, translation } = body as Record<string, string>
    return (texts[language!] = translation!)
  }
  const app = createApp(TranslationTexts, {
    action,
    name: 'order',
    texts: { ...texts },
    languages: ['en', 'nl'],
    onToggle: () => void (isOpen = false),
  }).provide(EDITOR, {
    cluster: { request },
    state: { currentCoreVersion: 999_999 },
    blocks: { records: new Map([['a', action]]) },
    drafts: { updateActionWithData: (changed: ActionRecord) => written.push(changed) > 0 },
  } as unknown as Editor)
  const place = document.body.appendChild(document.createElement('div'))
  app.mount(place)
  dispose = () => (app.unmount(), place.remove())
  return {
    texts,
    written,
    place,
    isOpen: () => isOpen,
    type(text: string): void {
      const field = place.querySelector('textarea')!
      field.value = text
      field.dispatchEvent(new Event('input', { bubbles: true }))
    },
    async save(): Promise<void> {
      place.querySelector('form')!.dispatchEvent(new Event('submit', { cancelable: true }))
      await new Promise((resolve) => setTimeout(resolve))
      await nextTick()
    },
  }
}

it("replaces a colleague's text only after it was shown, and keeps what they wrote in other languages", async () => {
  const { texts, type, save, place, isOpen } = open('order')
  type('Mine')
  Object.assign(texts, { en: 'Theirs', nl: 'Ook' })
  await save()
  expect([texts, isOpen()]).toEqual([{ en: 'Theirs', nl: 'Ook' }, true])
  expect(place.textContent).toContain('Theirs')
  expect(place.querySelector('textarea')!.value).toBe('Mine')
  await save()
  expect([texts, isOpen()]).toEqual([{ en: 'Mine', nl: 'Ook' }, false])
})

it.each([
  ['order', 1],
  ['parcel', 0],
])('gives a block that shows "%s" by now the pins of "order": %i', async (value, count) => {
  const { type, save, written, isOpen } = open(value)
  type('Track {{ value:id }}')
  await save()
  expect([written.length, isOpen()]).toEqual([count, false])
})
