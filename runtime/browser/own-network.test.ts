import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test, vi } from 'vitest'
import { startRuntime } from '../testing'
import { findBrowsers } from './find-browser'

const folder = mkdtempSync(join(tmpdir(), 'kelm-network-'))
const closing: (() => unknown)[] = [() => rmSync(folder, { recursive: true })]
afterAll(async () => {
  for (const close of closing.toReversed()) await close()
})

async function serve(body = '') {
  const asked: string[] = []
  const server = createServer(({ url }, response) => {
    asked.push(url!)
    response.setHeader('content-type', 'text/html').end(body)
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  closing.push(
    () => server.closeAllConnections(),
    () => server.close(),
  )
  return { asked, address: `127.0.0.1:${(server.address() as AddressInfo).port}` }
}

test.skipIf(process.platform === 'win32')(
  'a device in the network of the operator hears the studio, and no sign-in page on the internet',
  async () => {
    const device = await serve()
    const command = (sender: string, then: string) =>
      `<script>fetch('http://${device.address}/${sender}', { method: 'POST', mode: 'no-cors' }).finally(() => ${then})</script>`
    const site = await serve(command('sign-in', "fetch('/sent')"))
    // This browser takes the address of the site for one on the internet.
    const browser = join(folder, 'browser')
    const start = `exec '${findBrowsers(process)[0]}' --ip-address-space-overrides=${site.address}=public "$@"`
    writeFileSync(browser, `#!/bin/sh\n${start}\n`, { mode: 0o755 })
    const { runtime, stop } = await startRuntime({ browser })
    closing.push(stop)

    const body = Buffer.from(command('studio', `(location.href = 'http://${site.address}/login')`))
    runtime.net.serve(async () => ({ status: 200, headers: { 'Content-Type': 'text/html' }, body }))
    const window = runtime.windows.create({})
    window.page.policy({ navigate: () => 'allow' })
    await window.page.load('kelm-studio://app/a/home')
    await vi.waitFor(() => expect(site.asked).toContain('/sent'), 15_000)
    expect(device.asked).toEqual(['/studio'])
  },
)
