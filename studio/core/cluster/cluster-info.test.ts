import { expect, test, vi } from 'vitest'
import { createClusterInfo } from './cluster-info'
import { createEventhub } from '../events/eventhub'

function setup(answers: unknown[]) {
  const rest = { customHost: 'a.example', request: vi.fn(async () => ({ cluster_name: ' Shop  floor ' }) as never) }
  const socket = {
    request: vi.fn(async () => {
      const answer = answers.shift()
      if (!answer) throw new Error('NO_ANSWER')
      return answer as never
    }),
  }
  const auth = { user: { scope: ['node_settings_*'] as string[] }, hasAccessTo: () => true }
  const hub = createEventhub()
  const rename = vi.fn(async () => {})
  const knownName = async (host: string) => `${host} as known`
  return { info: createClusterInfo({ rest, socket, auth, hub, rename, knownName }), rest, socket, auth, hub, rename }
}

test.each([
  ['v3.12.4', 31204],
  ['3.1.0', 30100],
  ['14.0.4', 140004],
  ['v3.100.1', 310001],
])('core %s compares as %d', async (version, number) => {
  expect(await setup([{ core: { version } }]).info.getVersionNumber()).toBe(number)
})

test('readers share one request, and a failed one leaves the defaults', async () => {
  const { info, socket } = setup([])
  const readers = [info.hasUIComponents, info.hasHomeAutomation, info.getVersionNumber, info.getHost]
  expect(await Promise.all(readers.map((read) => read()))).toEqual([true, false, '?', null])
  expect(socket.request).toHaveBeenCalledTimes(1)
})

test('a new connection asks again, and another cluster never shows the colour of the one before', async () => {
  const production = { host: 'two', production: true, cluster_color: '#dc2626' }
  const { info, hub, rest } = setup([{ host: 'one' }, production, { host: 'b' }])
  hub.emit('connection:state', 'open')
  info.info = null // as the app root does at "site:online"
  expect(await info.getHost()).toBe('one')
  hub.emit('connection:state', 'open')
  info.info = null
  expect(await info.getClusterIdentity()).toEqual({ production: true, configuredColor: '#dc2626' })
  rest.customHost = 'b.example'
  expect(await info.getClusterIdentity()).toEqual({ production: false, configuredColor: '' })
})

test('what asks as soon as the connection is back hears of the cluster as it is now', async () => {
  const { info, hub } = setup([{ core: { version: 'v3.1.0' } }, { core: { version: 'v3.2.0' } }])
  expect(await info.getVersionNumber()).toBe(30100)
  const version = new Promise((resolve) => hub.on('connection:state', () => void info.getVersionNumber().then(resolve)))
  hub.emit('connection:state', 'open')
  expect(await version).toBe(30200)
})

test('the name is read once per cluster, told to the registry each time, and only asked for when allowed', async () => {
  const { info, rest, auth, rename } = setup([])
  for (const _ of [1, 2]) expect(await info.getClusterBranding()).toEqual({ name: 'Shop floor' })
  expect(rest.request).toHaveBeenCalledTimes(1)
  expect(rename.mock.calls).toEqual([
    ['a.example', 'Shop floor'],
    ['a.example', 'Shop floor'],
  ])

  auth.user = { scope: [] }
  rest.customHost = 'b.example'
  expect(await info.getClusterBranding()).toEqual({ name: '' })
  expect(rest.request).toHaveBeenCalledTimes(1)
})

test('without an answer the name is the one that this device knows', async () => {
  const { info, rest } = setup([])
  rest.request.mockRejectedValueOnce(new Error('NO_ANSWER'))
  expect(await info.getClusterBranding()).toEqual({ name: 'a.example as known' })
  expect(await info.getClusterBranding()).toEqual({ name: 'Shop floor' })
})

test('a name that arrives after the window moved on is not kept', async () => {
  const { info, rest, rename } = setup([])
  const late = info.getClusterBranding()
  rest.customHost = 'b.example'
  info.setClusterBranding({ cluster_name: 'B' })
  expect(await late).toEqual({ name: 'Shop floor' })
  expect(await info.getClusterBranding()).toEqual({ name: 'B' })
  expect(rename.mock.calls.every(([host, name]: string[]) => host === 'b.example' && name === 'B')).toBe(true)
})
