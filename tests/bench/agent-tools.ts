import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { it } from 'vitest'
import { buildTools, callTool, createKelmClient } from '../../packages/kelm-core-ai'
import { load, median } from '../support/figures'

const BLUEPRINTS = 10_000
const COMMON = ['order', 'invoice', 'stock', 'label', 'customer', 'return', 'price', 'mail', 'report', 'supplier']
const SYLLABLES = ['ka', 'lo', 'mer', 'ti', 'van', 'des', 'ru', 'pol', 'gen', 'ix', 'bau', 'sor']

it('search over the cached blueprints of a large cluster', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'kelm-bench-'))
  const flows = join(folder, 'cache/flows')
  mkdirSync(flows, { recursive: true })
  // Some words stand nearly everywhere, most in a few places.
  const syllable = (i: number) => SYLLABLES[Math.floor(i) % SYLLABLES.length]!
  const word = (i: number) =>
    i % 3 < 1 ? COMMON[Math.floor(i / 3) % COMMON.length]! : syllable(i) + syllable(i / 12) + syllable(i / 144)
  for (let i = 0; i < BLUEPRINTS; i++) {
    const guid = `${i.toString(16).padStart(64, '0')}a00`
    const title = `${word(i)} ${word(i / 10)} ${i}`
    const actions = Array.from({ length: 30 }, (_, n) => ({
      _meta: { guid: `${n}`, updated: i },
      type: n ? 'value_default' : 'on_startup_register_uri_get',
      event: n ? undefined : `${word(i + 3)}/${i}`,
      label: `${word(i + n)} ${n}`,
      value: `${word(n)} text ${i}`,
      storages: [`${word(i + 1)}s`],
    }))
    writeFileSync(join(flows, `${guid}.json`), JSON.stringify({ guid, title, category: 'api', updated: i, actions }))
  }
  const env = { KELM_CACHE_DIR: join(folder, 'cache'), KELM_STATE_DIR: join(folder, 'state') }
  const start = () => buildTools(createKelmClient({ baseUrl: 'http://127.0.0.1:9', token: '' }), {}, env)
  const search = async (tools: ReturnType<typeof start>, query: string) => {
    const began = performance.now()
    const { isError } = await callTool(tools, 'search_flows', { query })
    if (isError) throw new Error('The search failed')
    return performance.now() - began
  }
  const tools = start()
  const first = await search(tools, 'invoice mail')
  const times = []
  for (const query of ['invoice mail', 'stock of a supplier', 'retrun label', 'orders/42'])
    times.push(await search(tools, query))
  const next = await search(start(), 'invoice mail')
  const rested = start()
  // A model takes at least this long to read the list of tools.
  await new Promise((resolve) => setTimeout(resolve, 3000))
  const after = await search(rested, 'invoice mail')
  const [usual, seen, again, late] = [median(times), first, next, after].map((ms) => ms.toFixed(0))
  console.log(
    `search_flows over ${BLUEPRINTS}: ${usual} ms; first ever ${seen} ms, first of a new process ${again} ms, 3 s after its start ${late} ms; load ${load()}`,
  )
  rmSync(folder, { recursive: true })
})
