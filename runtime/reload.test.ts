import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import { startRuntime } from './testing'

vi.setConfig({ testTimeout: 20_000, hookTimeout: 20_000 })

let studio: Awaited<ReturnType<typeof startRuntime>>
let look: Awaited<ReturnType<typeof studio.inspect>>
beforeAll(async () => {
  studio = await startRuntime()
  look = await studio.inspect()
})
afterEach(() => studio.runtime.windows.all().forEach((window) => window.destroy()))
afterAll(async () => {
  await look?.close()
  await studio?.stop()
})

/** Opens a window on a page of its own. `asked`: for the page, whose content may take its time. */
function open(path: string, content: string | Promise<string> = '<input>') {
  const asked = new Promise<void>((resolve) =>
    studio.runtime.net.serve(async () => {
      resolve()
      return { status: 200, headers: { 'Content-Type': 'text/html' }, body: Buffer.from(await content) }
    }),
  )
  const { page } = studio.runtime.windows.create({})
  return { page, asked, loaded: page.load(`kelm-studio://app${path}`) }
}

test('the browser itself can load a window again, and nothing in it is lost', async () => {
  await open('/reloaded').loaded
  const page = await look.frame('/reloaded')
  await page.fill('input', 'typed')
  const top = await page.page().context().newCDPSession(page.page())
  await top.send('Page.enable')
  const over = new Promise<void>((resolve) => top.once('Page.frameStoppedLoading', () => resolve()))
  await top.send('Page.reload')
  await over
  expect(await page.inputValue('input')).toBe('typed')
})

test('a window in which the browser shows an empty page gets its own back', async () => {
  await open('/emptied').loaded
  const page = await look.frame('/emptied')
  await page.page().goto('about:blank')
  expect(page.isDetached()).toBe(true)
  await (await look.frame('/emptied')).waitForSelector('input')
})

test('a reload does not stop a page that is still on its way', async () => {
  let answer: (content: string) => void
  const { page, asked, loaded } = open('/late', new Promise((resolve) => (answer = resolve)))
  await asked
  // The browser obeys a page in which somebody has just pressed a key, which this counts as.
  await vi.waitFor(async () => {
    const [frame] = (await look.frame('//shell.')).childFrames()
    await frame!.evaluate('')
  }, 10_000)
  page.reload()
  await page.takePress()
  answer!('<input>')
  await loaded
  await (await look.frame('/late')).waitForSelector('input')
})
