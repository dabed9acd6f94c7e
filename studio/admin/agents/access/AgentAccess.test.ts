// @vitest-environment happy-dom
import { ClusterRest } from '#core/cluster/cluster-rest'
import { AGENT_ACCESS_OFF, type DesktopBridge } from '#libs/bridge'
import type { AgentAccessStatus } from '#libs/records'
import { afterEach, expect, test, vi } from 'vitest'
import { createApp, type App } from 'vue'
import AgentAccess from './AgentAccess.vue'

let app: App
afterEach(() => {
  app.unmount()
  vi.unstubAllGlobals()
})

const ON: AgentAccessStatus = { ...AGENT_ACCESS_OFF, enabled: true, running: true, port: 8642 }

/** The page before a host process whose door stands so. */
function open(status: AgentAccessStatus, bridge: Partial<DesktopBridge> = {}) {
  ClusterRest.customHost = 'a.example'
  vi.stubGlobal('kelmDesktop', { agentsStatus: async () => status, ...bridge })
  app = createApp(AgentAccess)
  const page = document.createElement('div')
  app.mount(page)
  const button = (name: string) => [...page.querySelectorAll('button')].find((one) => one.textContent?.trim() === name)!
  return { button, text: () => page.textContent!.replace(/\s+/g, ' ') }
}

test.each<[Partial<AgentAccessStatus>, string, RegExp]>([
  [{ running: false, enabled: false }, 'Off', /Copy is unavailable until you turn on connections above/],
  [{ clusters: [] }, 'On, nothing shared', /Other clusters stay closed\./],
  [
    { clusters: ['b.example'] },
    'On, sharing another cluster',
    /Other clusters stay as they are\..*b\.example\. Open one of those clusters to change it/,
  ],
  [{ clusters: ['a.example'] }, 'On, sharing this cluster', /Agents can read and change this cluster/],
  // The cluster is reached at once when connections are turned on.
  [
    { running: false, enabled: false, clusters: ['a.example'] },
    'Off',
    /Turning it on lets agents reach .* No agent reaches/,
  ],
  [{ running: false, lastError: 'port in use' }, 'Off', /Turn offport in use/],
])('%j is shown as "%s"', async (status, label, told) => {
  const { text } = open({ ...ON, ...status })
  await vi.waitFor(() => expect(text()).toContain(label))
  expect(text()).toMatch(told)
})

test('a switch that failed is no "off", and a door closed elsewhere is seen at once', async () => {
  const onAgentsChanged = vi.fn<DesktopBridge['onAgentsChanged']>(() => () => {})
  const agentsSetShared = () => Promise.reject(new Error('lost'))
  const { button, text } = open(ON, { agentsSetShared, onAgentsChanged })
  await vi.waitFor(() => expect(text()).toContain('Listening on 127.0.0.1:8642'))
  button('Share').click()
  await vi.waitFor(() => expect(text()).toContain('This could not be changed'))
  expect(text()).toContain('Listening on 127.0.0.1:8642')
  onAgentsChanged.mock.lastCall![0](AGENT_ACCESS_OFF)
  await vi.waitFor(() => expect(text()).toContain('No port is open'))
})
