import { once } from 'node:events'
import { createServer, request } from 'node:http'
import { connect, type AddressInfo } from 'node:net'
import { afterAll, expect, it, vi } from 'vitest'
import { cleanUp, endLater, newDataDir, ownAddress, startCluster, startStudio } from './support/studio'

afterAll(cleanUp)

/** Starts a proxy between this computer and the cluster, whatever name that is asked by. */
async function startProxy(cluster: { host: string }) {
  const there = { host: cluster.host, port: 8000 }
  const proxy = createServer((asked, answer) => {
    const { method, headers } = asked
    const { pathname, search } = new URL(asked.url!)
    const passed = request({ ...there, method, headers, path: pathname + search }, (got) => {
      answer.writeHead(got.statusCode!, got.headers)
      got.pipe(answer)
    })
    asked.pipe(passed)
  })
  proxy.on('connect', (_, socket) => {
    const passed = connect(there, () => socket.write('HTTP/1.1 200 OK\r\n\r\n'))
    passed.pipe(socket).pipe(passed)
    for (const end of [passed, socket]) end.on('error', () => passed.destroy())
  })
  endLater(() => {
    proxy.closeAllConnections()
    proxy.close()
  })
  await once(proxy.listen(0, '127.0.0.1'), 'listening')
  return `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`
}

it('pages and agents reach a cluster that only the proxy can find', async () => {
  const cluster = await startCluster(ownAddress())
  vi.stubEnv('http_proxy', await startProxy(cluster))
  // The test itself looks into the studio's browser.
  vi.stubEnv('no_proxy', '127.0.0.1')
  const studio = await startStudio(newDataDir())
  const page = await studio.open({ host: 'acme.test', token: cluster.token }, 'home')
  await page.locator('.side > footer', { hasText: 'Robin Vale' }).waitFor()
  const found = await page.evaluate(() =>
    kelmDesktop!.agentCall('acme.test', 'search_blueprints', { query: 'Invoice mail' }),
  )
  expect(found).toMatchObject({ content: [{ text: expect.stringContaining('"total":1') }] })
})
