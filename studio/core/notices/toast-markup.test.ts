import { launchBrowser } from '#runtime/testing'
import { fileURLToPath } from 'node:url'
import type { Browser, Page } from 'playwright-core'
import { rolldown } from 'rolldown'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { toastMarkup } from './toast-markup'

// What gets through depends on how a real browser reads markup, so a real browser draws it.
let browser: Browser
let page: Page

beforeAll(async () => {
  const bundle = await rolldown({ input: fileURLToPath(new URL('./toast-markup.ts', import.meta.url)) })
  const { output } = await bundle.generate({ format: 'iife', name: 'toast' })
  browser = await launchBrowser()
  page = await browser.newPage()
  await page.addScriptTag({ content: output[0].code })
}, 30_000)
afterAll(() => browser?.close())

it.each([
  ['<strong>Saved</strong><br />1 block', '<strong>Saved</strong><br>1 block'],
  ['Ada &lt;b&gt; &amp; co', 'Ada &lt;b&gt; &amp; co'],
  ['<b onclick="steal()" style="position:fixed;inset:0" class="scrim">a</b>', '<b>a</b>'],
  ['a<img src="x" onerror="steal()"><script>steal()</script>', 'a'],
  ['<a href="javascript:steal()">a</a><svg onload="steal()"></svg>', 'a'],
  ['<math><mtext><table><mglyph><style><!--</style><img title="--&gt;&lt;img src=1 onerror=steal()&gt;">', ''],
  ['<iframe src="//elsewhere.example"></iframe><form action="/"><input autofocus onfocus="steal()"></form>', ''],
])('%s', async (body, drawn) => {
  const shown = await page.evaluate((markup) => {
    const { toast } = globalThis as unknown as { toast: { toastMarkup: typeof toastMarkup } }
    const box = document.createElement('div')
    box.innerHTML = toast.toastMarkup(markup)
    return box.innerHTML
  }, body)
  expect(shown).toBe(drawn)
})
