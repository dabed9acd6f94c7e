// @vitest-environment happy-dom
import 'fake-indexeddb/auto'
import { IDBFactory } from 'fake-indexeddb'
import { beforeEach, expect, test, vi } from 'vitest'
import { createApp } from 'vue'
import { useCode } from '../../admin/interfaces/code/use-code'
import { locked, stubLocks } from '../../editor/test-locks'
import { Auth } from '#core/session/auth'
import type { Form } from './use-form'
import { formsLeft } from './texts-here'

interface File {
  code: string
  language: string
}

let stored: File
beforeEach(() => {
  vi.stubGlobal('indexedDB', new IDBFactory())
  stubLocks()
  stored = { code: 'old', language: 'css' }
  Auth.user = { username: 'me' }
})

async function openWindow(): Promise<Form<File>> {
  let form: Form<File>
  const app = createApp({
    setup() {
      form = useCode<File, File>({
        path: () => 'a file',
        read: async () => ({ ...stored }),
        collect: (file) => ({ ...file }),
        write: async (_, file) => (stored = file),
      })
      return () => null
    },
  })
  app.mount(document.createElement('div'))
  await expect.poll(() => form!.draft).toBeTruthy()
  await new Promise((resolve) => setTimeout(resolve))
  return form!
}

async function type(form: Form<File>, code: string): Promise<void> {
  form.draft!.code = code
  await new Promise((resolve) => setTimeout(resolve))
  window.dispatchEvent(new Event('pagehide'))
}

async function typeAndDie(code: string): Promise<void> {
  await type(await openWindow(), code)
  locked.clear()
  await expect.poll(formsLeft).toEqual(['form'])
}

test('what was typed in a killed window is back, and saved once', async () => {
  await typeAndDie('mine')
  stored.language = 'html'
  Auth.user = { username: 'ines' }
  expect((await openWindow()).draft?.code).toBe('old')
  Auth.user = { username: 'me' }

  const form = await openWindow()
  expect([form.draft, form.isBack, form.isContested]).toEqual([{ code: 'mine', language: 'html' }, true, false])
  await form.save()
  expect([stored, form.isBack]).toEqual([{ code: 'mine', language: 'html' }, false])
  stored = { code: 'newer', language: 'css' }
  locked.clear()
  expect((await openWindow()).draft?.code).toBe('newer')
})

test("a colleague's newer text is replaced only by somebody who knows of it, also after a second crash", async () => {
  await typeAndDie('mine')
  stored = { code: 'theirs', language: 'css' }
  await openWindow()
  locked.clear()
  const form = await openWindow()
  expect([form.draft?.code, form.isContested]).toEqual(['mine', true])
  await form.save()
  expect([stored.code, form.refusal?.sentence]).toEqual(['theirs', expect.stringContaining('changed elsewhere')])
  await form.save()
  expect(stored.code).toBe('mine')
})

test('what was thrown away on purpose does not come back', async () => {
  await typeAndDie('mine')
  const form = await openWindow()
  await form.load()
  expect([form.draft?.code, form.isBack]).toEqual(['old', false])
  await type(form, 'again')
  form.giveUp()
  locked.clear()
  expect((await openWindow()).draft?.code).toBe('old')
})
