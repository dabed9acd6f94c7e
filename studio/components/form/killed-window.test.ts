// @vitest-environment happy-dom
import 'fake-indexeddb/auto'
import { IDBFactory } from 'fake-indexeddb'
import { beforeEach, expect, test, vi } from 'vitest'
import { createApp } from 'vue'
import { useCode } from '../../admin/interfaces/code/use-code'
import { locked, stubLocks } from '../../editor/ground/test-locks'
import { Auth } from '#core/session/auth'
import { useForm, type Form } from './use-form'
import { formsLeft } from '#core/session/texts-here'

interface File {
  code: string
  language: string
}

let stored: File | null
beforeEach(() => {
  vi.stubGlobal('indexedDB', new IDBFactory())
  stubLocks()
  stored = { code: 'old', language: 'css' }
  Auth.user = { username: 'me' }
})

const read = async (): Promise<File> => {
  if (!stored) throw new Error('DOCUMENT_NOT_FOUND')
  return { ...stored }
}
const collect = (file: File): File => ({ ...file })
const codeForm = (): Form<File> =>
  useCode<File, File>({ path: () => 'a file', read, collect, write: async (_, file) => (stored = file) })

async function openWindow(makeForm = codeForm): Promise<Form<File>> {
  let form: Form<File>
  const app = createApp({
    setup() {
      form = makeForm()
      return () => null
    },
  })
  app.mount(document.createElement('div'))
  await expect.poll(() => form!.draft ?? form!.readError).toBeTruthy()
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
  stored!.language = 'html'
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
  expect([stored?.code, form.refusal?.sentence]).toEqual(['theirs', expect.stringContaining('changed elsewhere')])
  await form.save()
  expect(stored?.code).toBe('mine')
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

test('what was typed into a record that a colleague has deleted can be copied, and thrown away', async () => {
  await typeAndDie('mine')
  stored = null
  const form = await openWindow()
  expect([form.isBack, await form.waitingText()]).toEqual([true, 'mine'])
  await form.discard()
  expect(form.isBack).toBe(false)
  locked.clear()
  expect(await formsLeft()).toEqual([])
})

test('whoever typed a secret too hears that it is gone, also after a second crash', async () => {
  const withSecret = () => {
    const form = useForm<File, File>({ read, collect, write: async () => {}, secrets: ['code'] })
    void form.load()
    return form
  }
  const first = await openWindow(withSecret)
  first.draft!.language = 'html'
  await type(first, 'hush')
  for (const crash of [1, 2]) {
    locked.clear()
    await expect.poll(formsLeft).toEqual(['form'])
    const form = await openWindow(withSecret)
    expect([form.draft, form.isPartial], `crash ${crash}`).toEqual([{ code: 'old', language: 'html' }, true])
    window.dispatchEvent(new Event('pagehide'))
  }
})

test('how the cluster shows a saved secret is nothing that was typed', async () => {
  const form = await openWindow(() => {
    const write = async () => {}
    const made: Form<File> = useForm<File, File>({
      read,
      collect,
      write,
      secrets: ['code'],
      saved: (): void => made.take({ code: '•••' }),
    })
    void made.load()
    return made
  })
  await type(form, 'hush')
  expect(form.isKept()).toBe(false)
  await form.save()
  form.draft!.language = 'html'
  expect(form.isKept()).toBe(true)
})
