// @vitest-environment happy-dom
import type { DesktopBridge } from '#libs/bridge'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import * as desktop from './desktop'

type Bridge = Record<string, (...args: unknown[]) => unknown>

function installBridge(operations: Bridge) {
  vi.stubGlobal('kelmDesktop', operations as unknown as DesktopBridge)
}

beforeEach(() => {
  localStorage.clear()
  history.replaceState(null, '', '/')
})
afterEach(() => {
  vi.unstubAllGlobals()
})

describe('in a browser', () => {
  test('every desktop facility is absent or empty', async () => {
    expect(desktop.isDesktop()).toBe(false)
    expect(Object.values(desktop.desktopCapabilities())).not.toContain(true)
    expect(await desktop.vaultList()).toEqual([])
    expect(await desktop.vaultSave({ host: 'a', username: 'u', token: 't' })).toBe(false)
    expect(await desktop.vaultStatus()).toEqual({ available: false, backend: null, encrypted: false })
    expect(await desktop.syncStatus('a')).toMatchObject({ state: 'idle', host: 'a' })
    expect(await desktop.agentsStatus()).toMatchObject({ enabled: false, clusters: [] })
    expect(await desktop.assistantSend('a', '', 'hello', null, '')).toEqual({ ok: false, reason: 'unavailable' })
    expect(desktop.onSyncProgress(() => {})()).toBeUndefined()
  })

  test('one caller cannot change the empty answer of the next', async () => {
    const first = await desktop.vaultList()
    first.push({ host: 'a', username: 'u' })
    expect(await desktop.vaultList()).toEqual([])
  })

  test('routes are remembered per cluster, and clusters open in a tab of their own', async () => {
    await desktop.saveRoute('a', '/a/home')
    await desktop.saveRoute('', '/home')
    expect(await desktop.lastRoute('a')).toBe('/a/home')
    expect(await desktop.lastRoute('b')).toBeNull()
    const open = vi.spyOn(window, 'open').mockReturnValue(null)
    expect(await desktop.openCluster('b', '/b/home')).toBe(true)
    expect(open).toHaveBeenCalledWith('/b/home', '_blank', 'noopener')
  })

  test('known clusters are those of the browser sessions', async () => {
    localStorage.setItem('active_sessions', JSON.stringify({ a: { hostname: 'a', last_connected_timestamp: 5 } }))
    await desktop.updateClusterName('a', ' Orders ')
    expect(await desktop.listClusters()).toEqual([{ host: 'a', lastSeen: 5000, name: 'Orders' }])
  })
})

describe('in the desktop application', () => {
  test('answers pass through, and every failure becomes the fallback', async () => {
    installBridge({
      vaultGet: async (host) => ({ host, username: 'u', token: 't' }),
      vaultStatus: () => Promise.reject(new Error('gone')),
      onMenuAction: () => {
        throw new Error('gone')
      },
      replyCanvasCommand: () => {
        throw new Error('gone')
      },
    })
    expect(await desktop.vaultGet('a')).toEqual({ host: 'a', username: 'u', token: 't' })
    expect(await desktop.vaultStatus()).toEqual({ available: false, backend: null, encrypted: null })
    expect(await desktop.openCluster('a')).toBe(false) // an older host process without this operation
    expect(desktop.onMenuAction(() => {})()).toBeUndefined()
    expect(() => desktop.replyCanvasCommand({ id: 1, ok: true, result: null })).not.toThrow()
    expect(desktop.desktopCapabilities()).toMatchObject({ vaultBacked: true, offlineWrite: false })
  })

  test('a name learnt before its cluster was remembered is sent again, until the cluster is forgotten', async () => {
    const sent: unknown[][] = []
    const record =
      (name: string) =>
      async (...args: unknown[]) =>
        void sent.push([name, ...args])
    installBridge({
      rememberCluster: () => Promise.reject(new Error('gone')),
      updateClusterName: record('name'),
      forgetCluster: record('forget'),
    })
    await desktop.updateClusterName('b', '\u202EOrders  EU ')
    await desktop.rememberCluster('b')
    await desktop.forgetCluster('b')
    await desktop.rememberCluster('b')
    expect(sent).toEqual([
      ['name', 'b', 'Orders EU'],
      ['name', 'b', 'Orders EU'],
      ['forget', 'b'],
    ])
  })

  test('only a true switch opens the cluster to agents', async () => {
    const sent: unknown[][] = []
    const record = async (...args: unknown[]) => void sent.push(args)
    installBridge({ agentsSetEnabled: record, agentsSetShared: record })
    await desktop.agentsSetEnabled('yes' as never)
    await desktop.agentsSetShared('a', 1 as never)
    await desktop.agentsSetShared('a', true)
    expect(sent).toEqual([[false], ['a', false], ['a', true]])
  })

  test('the window syncs the cluster that its address names', async () => {
    const sent: unknown[][] = []
    installBridge({
      syncStatus: async () => ({ state: 'running', done: 1, total: 2, host: null, lastError: null }),
      syncPromote: async (...args) => sent.push(args) > 0,
    })
    expect(await desktop.syncPromoteCurrent('g')).toBe(false)
    history.replaceState(null, '', '/Orders.example/home')
    expect(await desktop.windowSync.status()).toMatchObject({ state: 'running', host: 'orders.example' })
    expect(await desktop.syncPromoteCurrent('g')).toBe(true)
    expect(sent).toEqual([['orders.example', 'g']])
  })
})

test.each([
  ['/', null],
  ['/Orders.Example/home', 'orders.example'],
  ['//a', 'a'],
  ['/-a/home', null],
  ['/a%2Fb/home', null],
  ['/%E0%A4%A/home', null],
])('the address %s names the cluster %s', (pathname, host) => {
  vi.stubGlobal('location', { pathname })
  expect(desktop.windowHost()).toBe(host)
})

test('the keyboard is held by owners, not by calls', () => {
  desktop.holdKeyboard('')()
  const release = desktop.holdKeyboard('switcher')
  desktop.holdKeyboard('switcher')
  expect(desktop.keyboardHeld()).toBe(true)
  release()
  expect(desktop.keyboardHeld()).toBe(false)
})
