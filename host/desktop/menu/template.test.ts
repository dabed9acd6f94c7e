import { AGENT_ACCESS_OFF } from '#libs/bridge'
import type { UpdateStatus } from '#libs/records'
import type { MenuItem } from '#runtime/types'
import { describe, expect, test, vi } from 'vitest'
import { buildMcpSubmenu } from './agent-access'
import { buildMenuTemplate, updateItem } from './template'
import type { MenuFacts } from './template'

const agentAccess = {
  toggle: vi.fn(),
  expose: vi.fn(),
  copyConfig: vi.fn(),
  openWorkspace: vi.fn(),
  showAudit: vi.fn(),
  rotateToken: vi.fn(),
}
const actions = {
  newWindow: vi.fn(),
  openCluster: vi.fn(),
  focusCluster: vi.fn(),
  openRecent: vi.fn(),
  send: vi.fn(),
  openDocumentation: vi.fn(),
  checkForUpdates: vi.fn(),
  installUpdate: vi.fn(),
  openAssistant: vi.fn(),
  agentAccess,
}
const menu = (facts: Partial<MenuFacts> = {}) =>
  buildMenuTemplate({ platform: 'linux', clusters: [], openWindows: [], ...facts }, actions)
const nameOf = ({ label, role, type }: MenuItem) => label ?? role ?? (type === 'separator' ? '-' : '')
const find = (items: MenuItem[], ...path: string[]): MenuItem =>
  path.reduce<MenuItem>((at, name) => at.submenu!.find((item) => nameOf(item) === name)!, { submenu: items })
const labels = (items: MenuItem[], ...path: string[]) => find(items, ...path).submenu!.map(nameOf)

const ends = {
  linux: {
    tops: 'File Edit View Blueprint Window Help',
    file: ['-', 'Settings', 'External Agent Access', '-', 'Sign Out…', '-', 'quit'],
    help: ['Kelm Documentation', "What's New", '-', 'Check for Updates…'],
  },
  darwin: {
    tops: 'Kelm Studio File Edit View Blueprint Window Help',
    file: ['-', 'Sign Out…', '-', 'close'],
    help: ['Kelm Documentation', "What's New"],
  },
}
test.each([
  ['linux', ends.linux],
  ['win32', ends.linux],
  ['darwin', ends.darwin],
] as const)('on %s', (platform, end) => {
  const items = menu({ platform, updater: { state: 'idle', version: null } })
  expect(items.map(nameOf).join(' ')).toBe(end.tops)
  expect(labels(items, 'File')).toEqual(['New Window', 'Open Cluster', 'Recent Blueprints', ...end.file])
  expect(labels(items, 'Help')).toEqual(end.help)
  if (platform !== 'darwin') return
  expect(labels(items, 'Kelm Studio')).toEqual([
    'about',
    'Check for Updates…',
    '-',
    'Settings…',
    'External Agent Access',
    '-',
    'hide',
    'hideOthers',
    'showAll',
    '-',
    'quit',
  ])
})

test('developer tools are for development only', () => {
  expect(labels(menu(), 'View')).not.toContain('devTools')
  expect(labels(menu({ isDev: true }), 'View')).toContain('devTools')
})

test('says where there is nothing to choose', () => {
  const items = menu()
  const none = [
    ['File', 'Open Cluster', 'No saved clusters'],
    ['File', 'Recent Blueprints', 'No recent blueprints'],
    ['File', 'External Agent Access', 'No saved clusters'],
  ]
  expect(none.map((path) => find(items, ...path).enabled)).toEqual([false, false, false])
  expect(labels(items, 'Window').at(-1)).toBe('Assistant')
})

test('a cluster goes by its name and its host, and its windows have keys', () => {
  const hosts = ['north.plant.test', ...Array.from({ length: 9 }, (_, i) => `c${i}.test`)]
  const recent = { host: 'north.plant.test', guid: 'g', title: 'Orders', lastOpened: 1 }
  const items = menu({
    clusters: [
      { host: 'north.plant.test', lastSeen: 1, name: 'Plant North' },
      { host: 'c0.test', lastSeen: 1, name: 'c0.test' },
    ],
    openWindows: hosts.map((host) => ({ host, title: host })),
    recents: [recent],
  })
  const north = 'Plant North · north.plant.test'
  expect(labels(items, 'File', 'Open Cluster')).toEqual([north, 'c0.test'])
  find(items, 'File', 'Recent Blueprints', `Orders  (${north})`).click!()
  expect(actions.openRecent.mock.calls).toEqual([[recent]])
  const windows = find(items, 'Window').submenu!.slice(-10)
  const keys = [...'123456789'].map((digit) => `Mod+${digit}`)
  expect(windows.map(({ accelerator }) => accelerator)).toEqual([...keys, undefined])
  windows[0]!.click!()
  expect(actions.focusCluster.mock.calls).toEqual([['north.plant.test']])
})

test.each<[UpdateStatus['state'] | null, string, (() => void) | undefined]>([
  [null, 'Check for Updates (unavailable in development)', undefined],
  ['manual', 'Check for Updates (not automatic on Linux)', undefined],
  ['downloading', 'Downloading Update…', undefined],
  ['downloaded', 'Restart to Update to 2.4.0', actions.installUpdate],
  ['error', 'Check for Updates… (last check failed)', actions.checkForUpdates],
])('while the updater is %s: "%s"', (state, label, click) => {
  const item = updateItem(state && { state, version: '2.4.0' }, actions)
  expect([item.label, item.enabled ?? true, item.click]).toEqual([label, click !== undefined, click])
})

describe('external agent access', () => {
  const clusters = [
    { host: 'Plant.test', lastSeen: 1 },
    { host: 'b.test', lastSeen: 1 },
  ]

  test('a shared cluster on a surface that listens', () => {
    const status = { ...AGENT_ACCESS_OFF, enabled: true, running: true, port: 4321, clusters: ['plant.test'] }
    const items = buildMcpSubmenu(status, clusters, agentAccess)
    expect(items.map(nameOf)).toContain('Listening on 127.0.0.1:4321 (this machine only)')
    expect(find(items, 'Plant.test (shared)', 'Copy Connection Details').enabled).toBe(true)
    expect(find(items, 'b.test', 'Copy Connection Details').enabled).toBe(false)
    find(items, 'Plant.test (shared)', 'Share this cluster with agents').click!()
    find(items, 'b.test', 'Share this cluster with agents').click!()
    expect(agentAccess.expose.mock.calls).toEqual([
      ['Plant.test', false],
      ['b.test', true],
    ])
  })

  test('switched on, but it could not listen', () => {
    const status = { ...AGENT_ACCESS_OFF, enabled: true, clusters: ['plant.test'], lastError: 'port in use' }
    const items = buildMcpSubmenu(status, clusters, agentAccess)
    expect(items[0]).toMatchObject({ type: 'checkbox', checked: true })
    expect(items[1]).toMatchObject({ label: 'Not running: port in use', enabled: false })
    expect(find(items, 'Plant.test (shared)', 'Copy Connection Details').enabled).toBe(false)
    expect(find(items, 'Regenerate Access Token…').enabled).toBe(true)
  })
})
