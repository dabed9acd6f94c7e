import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { createEvents } from '#libs/events'
import { isAppSchemeUrl } from '../lib/request-host'
import { createFakeRuntime } from '../lib/runtime-fake'
import { openBridge, temporaryFolder } from '../lib/test-tools'
import { createClusters } from './index'

test('the host process asks clusters by the way that the windows take', async () => {
  const { bridge, ask } = openBridge()
  const { runtime } = createFakeRuntime()
  const folder = temporaryFolder()
  const asked = new Set<string>()
  const { openVault, sync } = createClusters({
    runtime: {
      ...runtime,
      app: { ...runtime.app, path: () => folder },
      net: {
        ...runtime.net,
        async fetch(address) {
          asked.add(new URL(String(address)).host)
          return new Response('{"results":[]}')
        },
      },
    },
    bridge,
    events: createEvents(),
    dataFile: (name) => join(folder, name),
    isStudioUrl: isAppSchemeUrl,
    releaseWindow: () => false,
  })
  openVault()

  expect(await ask('probeCluster', 'typed.example')).toMatchObject({ ok: true })
  await ask('vaultSave', { host: 'saved.example', username: 'demo', token: 'T0K' })
  expect(await ask('syncStart', 'saved.example')).toBe(true)
  await vi.waitFor(() => expect([...asked]).toEqual(['typed.example', 'saved.example']))
  sync.stop()
})
