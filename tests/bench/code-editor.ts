import { afterAll, it } from 'vitest'
import { load, median } from '../support/figures'
import { cleanUp, ownAddress, startCluster } from '../support/studio'
import { startWindows } from '../support/windows'

const LINES = 10_000
const TYPED = 'orders.filter((one) => one.paid)'

afterAll(cleanUp)

/** A file as people write it, of so many lines. */
function source(language: string, length: number): string {
  const part = {
    javascript: (i: number) => [
      `export function Order${i}({ orders, open }) {`,
      `  const [shown, setShown] = useState(open ?? ${i})`,
      '  return (',
      `    <ul className="orders" onClick={() => setShown(shown + 1)}>`,
      '      {orders.map((order) => <li key={order.id}>{`${order.name}: ${order.sum}`}</li>)}',
      '    </ul>',
      '  )',
      '}',
    ],
    html: (i: number) => [
      `<section id="orders-${i}">`,
      `  <h2 class="title">{{inpins.title}} ${i}</h2>`,
      '  <style>.title { color: #333; margin: 0 auto }</style>',
      `  <script>document.title = 'Order ' + ${i}</script>`,
      '  <p>Thank you for your order &amp; see you soon.</p>',
      '</section>',
    ],
  }[language]!
  const lines: string[] = []
  for (let i = 0; lines.length < length; i++) lines.push(...part(i))
  return lines.slice(0, length).join('\n')
}

it('typing in a long code', async () => {
  const cluster = await startCluster(ownAddress())
  const { openWindow } = await startWindows(cluster)
  const [block] = await cluster.asDemo('blueprintactions/search', { term: { 'type.keyword': 'value_code_editor' } })
  const page = await openWindow('demo', 'home')
  await page.setViewportSize({ width: 1600, height: 1000 })
  const address = new URL(`codeeditor/${block._meta.guid}?hidesidebar=true`, page.url()).href
  for (const language of ['javascript', 'html']) {
    // The short code shows how much of the time has nothing to do with the length.
    for (const lines of [100, LINES]) {
      const code = source(language, lines)
      await cluster.asDemo(`_system/codeeditor/${block._meta.guid}`, { code, language, name: 'code' })
      await page.goto(address)
      await page.locator('.cm-content').click()
      for (const [place, key] of Object.entries({ start: 'Control+Home', end: 'Control+End' })) {
        await page.keyboard.press(key)
        await page.waitForTimeout(1000)
        const letters = await page.evaluate(measure, TYPED)
        const [middle, worst] = [median(letters), Math.max(...letters)].map((ms) => ms.toFixed())
        console.log(
          `${lines} lines of ${language}, ${place}: a letter takes ${middle} ms, the worst ${worst} ms, load ${load()}`,
        )
      }
      // Saved, since the page asks before it loses what was typed.
      await page.keyboard.press('Control+s')
      await page.getByText('Saved').waitFor()
    }
  }
  await cluster.stop()
})

/** Runs in the page: how long each letter works until it can be painted. Of each the quickest run counts. */
async function measure(text: string): Promise<number[]> {
  const [RUNS, PAUSE_MS] = [5, 40]
  const { port1, port2 } = new MessageChannel()
  port1.start()
  const nextTask = () =>
    new Promise((done) => {
      port1.addEventListener('message', done, { once: true })
      port2.postMessage(0)
    })
  const letters: number[] = []
  for (let run = 0; run < RUNS; run++) {
    for (const [index, letter] of [...text].entries()) {
      await new Promise((done) => setTimeout(done, PAUSE_MS))
      const began = performance.now()
      document.execCommand('insertText', false, letter)
      await nextTask() // editor and page have changed
      document.body.getBoundingClientRect() // and is laid out
      letters[index] = Math.min(letters[index] ?? Infinity, performance.now() - began)
    }
    document.execCommand('insertLineBreak')
  }
  return letters
}
