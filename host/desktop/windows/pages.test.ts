import { expect, test } from 'vitest'
import { OPERATIONS } from '#libs/bridge'
import type { Gate, RequestName } from '#libs/bridge'
import type { Page } from '#runtime/types'
import { createHostBridge } from '../../lib/bridge'
import { isAppSchemeUrl } from '../../lib/request-host'
import { createFakeRuntime, senderOf } from '../../lib/runtime-fake'
import type { FakePage } from '../../lib/runtime-fake'
import { recordingLog } from '../../lib/test-tools'
import { createPages } from './pages'

const REQUESTS = Object.entries(OPERATIONS).flatMap(([name, row]) =>
  row.kind === 'request' ? [{ name: name as RequestName, gate: row.gate }] : [],
)

function setUp() {
  const { runtime, ask } = createFakeRuntime()
  const [onA, onNone] = [runtime.windows.create({}), runtime.windows.create({})]
  const pages = createPages({ ...runtime, hostOf: (page) => (page === onA.page ? 'a.example' : null) })
  const log = recordingLog()
  const bridge = createHostBridge({
    bridge: runtime.bridge,
    isStudioUrl: isAppSchemeUrl,
    recordOf: pages.recordOf,
    logger: () => log,
  })
  bridge.identifyBy(() => true)
  const LET_IN = 'let in'
  for (const { name } of REQUESTS) bridge.handle(name, (() => LET_IN) as never)
  const made: Record<string, Page> = {
    'window on a': onA.page,
    'window on no cluster': onNone.page,
    'Assistant on a': pages.createView({ kind: 'assistant', cluster: 'a.example' }).page,
    'Assistant on b': pages.createView({ kind: 'assistant', cluster: 'b.example' }).page,
    'card on a': pages.createView({ kind: 'card', cluster: 'a.example' }).page,
    'view of nobody': runtime.views.create({ bridge: 'studio', store: 'a.example' }).page,
  }

  /** The gates of all operations that answered the page. */
  const opened = async (page: Page): Promise<Gate[]> => {
    const answered = async ({ name }: (typeof REQUESTS)[number]) =>
      (await ask(senderOf(page), name, 'a.example').catch(() => null)) === LET_IN
    const answers = await Promise.all(REQUESTS.map(answered))
    return REQUESTS.filter((_, at) => answers[at]).map(({ gate }) => gate)
  }
  return { made, opened, bridge }
}

const STUDIO = 'kelm-studio://app/a.example/home'
test.each<[string, string, Gate[]]>([
  ['window on a', STUDIO, ['any', 'studio', 'session', 'cluster', 'user', 'record']],
  ['window on a', 'kelm-studio://app/b.example/home', ['any', 'studio', 'session']],
  ['window on a', 'https://a.example/login', ['any']],
  ['window on no cluster', STUDIO, ['any', 'studio', 'session', 'cluster', 'user']],
  ['Assistant on a', STUDIO, ['any', 'studio', 'session', 'cluster', 'user', 'record', 'assistant']],
  ['Assistant on b', STUDIO, ['any', 'studio', 'assistant']],
  ['Assistant on a', 'https://a.example/login', ['any']],
  ['card on a', STUDIO, []],
  ['view of nobody', STUDIO, []],
])('%s at %s may call what is behind these gates, and nothing else: %j', async (name, address, gates) => {
  const { made, opened, bridge } = setUp()
  const page = made[name] as FakePage
  await page.load(address)
  expect(await opened(page)).toEqual(REQUESTS.map(({ gate }) => gate).filter((gate) => gates.includes(gate)))
  bridge.push(page, 'onOpenClustersChanged', [])
  expect(page.pushes('onOpenClustersChanged')).toHaveLength(gates.includes('studio') ? 1 : 0)
})
