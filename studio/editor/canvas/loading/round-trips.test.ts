// @vitest-environment happy-dom
import 'fake-indexeddb/auto'
import { createAuth } from '#core/session/auth'
import { createChannels } from '#core/cluster/channels'
import { createClusterInfo } from '#core/cluster/cluster-info'
import { ClusterRest, createClusterRest } from '#core/cluster/cluster-rest'
import { createClusterSocket } from '#core/cluster/cluster-socket'
import { createEventhub } from '#core/events/eventhub'
import { IDBFactory } from 'fake-indexeddb'
import { expect, test, vi } from 'vitest'
import { emptyValidationState } from '../../edits/drafts/validation-state'
import { createFoundation } from '../../ground/foundation'
import { block } from '../../ground/test-blocks'
import { stubLocks } from '../../ground/test-locks'
import { createLoading } from './loading'

const HOST = 'far.example'
const GUID = `${'0'.repeat(64)}b01`

function answerTo(path: string, body?: { term?: { blueprint_guid?: string } }): unknown {
  if (path === 'users/me') return { username: 'ines', _meta: { entity: 1 } }
  if (path === 'info') return { core: { version: 'v20.1.0' } }
  if (path.startsWith('blueprints/')) return { _meta: { guid: GUID }, title: 'Orders' }
  if (path === 'blueprintactions/search')
    return body?.term?.blueprint_guid === GUID ? [block('a', { blueprint_guid: GUID })] : []
  return path.startsWith('blueprintactiontypes/') ? [{ type: 'value_default', _meta: { update_hash: '1' } }] : []
}

/** A window, and a cluster so far away that only round trips count: questions asked together are answered together. */
function setUp() {
  const due: (() => void)[] = []
  const asked: string[] = []
  const answered = (path: string, body?: object) =>
    new Promise<unknown>((resolve) => {
      asked.push(path)
      due.push(() => resolve(answerTo(path, body)))
    })

  const hub = createEventhub()
  const requests = createClusterRest(
    (async (address: string) =>
      new Response(JSON.stringify(await answered(address.split('/api/v1/')[1]!)))) as typeof fetch,
  )
  requests.customHost = ClusterRest.customHost = HOST
  const nothing = async () => true
  const auth = createAuth({
    rest: requests,
    hub,
    storage: () => sessionStorage,
    demoHost: '',
    sessions: { get: async () => null, save: nothing, remove: nothing },
    clusters: { remember: async () => {}, forget: async () => {} },
    lastUsers: { note() {}, find: () => null, forget() {} },
  })
  const socket = createClusterSocket({
    rest: requests,
    auth,
    hub,
    page: { isAtStart: () => false, goToStart() {}, loadStart() {} },
    open(_address, events) {
      due.push(events.open)
      return {
        write({ uri, body, requestid }: { uri?: string; body?: object; requestid?: string }) {
          if (uri)
            void answered(uri.replace('/api/v1/', ''), body).then((result) =>
              events.data({ requestid, code: 200, result }),
            )
          return true
        },
        endPause() {},
        destroy() {},
      }
    },
  })
  const info = createClusterInfo({
    rest: requests,
    socket,
    auth,
    hub,
    rename: async () => {},
    knownName: async () => '',
  })

  async function tripsUntil(done: () => unknown): Promise<number> {
    for (let trips = 0; ; trips++) {
      // The browser's database needs many short turns.
      for (let turn = 0; turn < 300; turn++) await new Promise((resolve) => setImmediate(resolve))
      if (done()) return trips
      if (!due.length) throw new Error('Nobody waits for the cluster, and nothing shows')
      for (const arrive of due.splice(0)) arrive()
    }
  }

  return {
    asked,
    /** Lets the cluster answer all that was asked. */
    rest: () => tripsUntil(() => !due.length),
    signIn() {
      auth.setAccesstoken('t')
      void auth.getUser()
      return tripsUntil(() => auth.authenticated)
    },
    open(address: string) {
      const ground = createFoundation({
        cluster: socket,
        hub,
        auth,
        colors: () => ({}),
        embedPreview: false,
        coreVersion: info.getVersionNumber,
      })
      const drafts = {
        drain: async () => true,
        isPending: () => false,
        onRenamed: () => () => {},
        putBackKept: async (reading: () => Promise<unknown>) => void (await reading()),
        putBackTyped: async () => {},
        toldContributors: { ask() {} },
        halfWires: { look: async () => {} },
        readBetweenWrites: <T>(read: () => Promise<T>) => read(),
        validation: emptyValidationState(),
      }
      const canvas = { view: { restore() {}, storePosition() {} } }
      const loading = createLoading({ ...ground, drafts, canvas: canvas as never }, createChannels({ hub, socket }))
      void loading.open(address)
      return tripsUntil(() => ground.blocks.records.size && !ground.state.isLoading)
    },
  }
}

test.each([
  // The first trip tells the cluster who is at the end of the connection.
  { address: GUID, window: 'a fresh window', isFresh: true, trips: 3 },
  { address: GUID, window: 'a window that shows another page', isFresh: false, trips: 2 },
  { address: 'short', window: 'a device that knows its short id', isFresh: false, trips: 2 },
])('$window shows a new blueprint after $trips trips', async ({ address, isFresh, trips }) => {
  vi.stubGlobal('requestIdleCallback', () => 0)
  vi.stubGlobal('indexedDB', new IDBFactory())
  stubLocks()
  localStorage.setItem(`${HOST}:blueprint-guid:short`, GUID)
  const { signIn, rest, open, asked } = setUp()
  expect(await signIn()).toBe(1)
  if (!isFresh) await rest()
  expect(await open(address)).toBe(trips)
  expect(asked.filter((path) => path === 'users/me')).toHaveLength(2)
})
