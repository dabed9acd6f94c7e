import type { MenuItem } from '#runtime/types'
import { expect, test, vi } from 'vitest'
import { dotDataUrl } from './color-dot'
import { recordingLog } from '../../lib/test-tools'
import { buildTrayMenu, createStatusTray } from './tray'

const saved = (...hosts: string[]) => hosts.map((host) => ({ host, lastSeen: 1, color: '#123456' }))
const open = (...hosts: string[]) => hosts.map((host) => ({ host, title: host }))

test('shows the state of every open cluster, and the others below', () => {
  const actions = { focusCluster: vi.fn(), openCluster: vi.fn() }
  const menu = buildTrayMenu({
    openClusters: open('up.example', 'down.example', 'new.example'),
    savedClusters: saved('down.example', 'closed.example', 'new.example'),
    health: new Map([
      ['up.example', true],
      ['down.example', false],
    ]),
    actions,
  })
  expect(menu.map(({ label, icon, type }) => [label ?? type, icon])).toEqual([
    ['up.example', dotDataUrl('#10b981')],
    ['down.example (unreachable)', dotDataUrl('#dc2626')],
    ['new.example', dotDataUrl('#123456')],
    ['separator', undefined],
    ['Open Cluster', undefined],
  ])
  menu[1]!.click!()
  menu[4]!.submenu![0]!.click!()
  expect(actions.focusCluster.mock.calls).toEqual([['down.example']])
  expect(actions.openCluster.mock.calls).toEqual([['closed.example']])
})

test.each([
  ['nothing at all', [], [], ['No cluster windows open']],
  ['only open clusters', ['a.example'], ['a.example'], ['a.example']],
])('%s', (_, opened, known, labels) => {
  const menu = buildTrayMenu({
    openClusters: open(...opened),
    savedClusters: saved(...known),
    health: new Map(),
    actions: { focusCluster() {}, openCluster() {} },
  })
  expect(menu.map(({ label }) => label)).toEqual(labels)
})

test('a desktop without a tray is one warning; a panel that starts later gets the icon', async () => {
  const log = recordingLog()
  const shown: MenuItem[][] = []
  const create = vi.fn().mockRejectedValueOnce(new Error('no panel')).mockRejectedValueOnce(new Error('no panel'))
  const destroy = vi.fn()
  create.mockResolvedValue({ setMenu: (items: MenuItem[]) => void shown.push(items), destroy })
  const tray = createStatusTray({
    trays: { create },
    icon: 'icon.png',
    manager: { listOpen: () => open('a.example'), focusCluster: () => null, openCluster: () => null },
    registry: { list: () => [] },
    health: { snapshot: () => new Map() },
    log,
  })
  await tray.refresh()
  await tray.refresh()
  expect(log.lines).toEqual(['warn: status tray unavailable: no panel'])
  await Promise.all([tray.refresh(), tray.refresh()])
  expect([create.mock.calls.length, shown.length]).toEqual([3, 1])
  tray.destroy()
  await tray.refresh()
  expect([destroy.mock.calls.length, shown.length]).toEqual([1, 1])
})
