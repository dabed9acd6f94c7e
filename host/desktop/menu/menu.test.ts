import { AGENT_ACCESS_OFF } from '#libs/bridge'
import type { MenuItem } from '#runtime/types'
import { expect, test, vi } from 'vitest'
import type { AgentAccessControls } from '../../agents'
import { recordingLog } from '../../lib/test-tools'
import type { RecentBlueprint } from './recents'
import { createFakeRuntime } from '../../lib/runtime-fake'
import { agentAccessFor, confirmNewToken, copyConnectionDetails } from './agent-access'
import type { AgentAccess } from './agent-access'
import { createDockRecents } from './dock'
import { createMenu } from './menu'

const recent: RecentBlueprint = { host: 'A.test', guid: 'x y', title: 'Orders', lastOpened: 1 }
const manager = () => ({
  listOpen: () => [],
  createWindow: vi.fn(),
  openCluster: vi.fn(),
  focusCluster: vi.fn(),
  showRoute: vi.fn(),
})
const registry = { list: () => [{ host: 'A.test', lastSeen: 1 }] }

function start(agentAccess: AgentAccess | null, list = async () => [recent]) {
  const log = recordingLog()
  let shown: MenuItem[] = []
  let installs = 0
  const windows = manager()
  const menu = createMenu({
    menus: { setApplicationMenu: (items) => void ((shown = items), installs++) },
    manager: windows,
    registry,
    recents: { list },
    updater: { status: () => ({ state: 'manual' }) as never, checkNow: () => false, installNow: () => false },
    agentAccess,
    isDev: false,
    platform: 'linux',
    log,
    send() {},
    openDocumentation() {},
    openAssistant: null,
  })
  const item = (...path: string[]) =>
    path.reduce<MenuItem>((at, label) => at.submenu!.find((item) => item.label?.startsWith(label))!, { submenu: shown })
  return { menu, log, windows, item, installs: () => installs }
}

test('a recent blueprint opens on its route; unreadable recents cost only their list', async () => {
  const { menu, windows, item } = start(null)
  await menu.refresh()
  item('File', 'Recent', 'Orders').click!()
  expect(windows.showRoute.mock.calls).toEqual([['A.test', '/a.test/blueprints/view/x%20y']])
  expect([item('File', 'External'), item('Window', 'Assistant')]).toEqual([undefined, undefined])

  const broken = start(null, () => Promise.reject(new Error('no cache')))
  await broken.menu.refresh()
  expect(broken.item('File', 'Recent').submenu).toHaveLength(1)
  expect(broken.log.lines).toEqual([
    'warn: recents unavailable for the menu: no cache',
    'info: menu rebuilt, 0 cluster window(s) open',
  ])
})

test('a menu that says the same stays: the operator may have it open', async () => {
  let opened = [recent]
  const { menu, installs } = start(null, async () => opened)
  await menu.refresh()
  opened = [{ ...recent, lastOpened: 2 }]
  await menu.refresh()
  expect(installs()).toBe(1)
  opened = [{ ...recent, guid: 'another of that title' }]
  await menu.refresh()
  expect(installs()).toBe(2)
})

test('the menu shows what became of the agent surface, also when it could not be switched', async () => {
  let status = AGENT_ACCESS_OFF
  const access = {
    status: () => status,
    enable: async () => void (status = { ...status, enabled: true }),
    disable: () => Promise.reject(new Error('busy')),
  } as Partial<AgentAccess> as AgentAccess
  const { menu, log, item } = start(access)
  await menu.refresh()
  const box = () => item('File', 'External', 'Accept')
  expect(box().checked).toBe(false)
  box().click!()
  await vi.waitFor(() => expect(box().checked).toBe(true))
  box().click!()
  await vi.waitFor(() => expect(log.lines).toContain('error: could not change the external agent surface: busy'))
})

test('connection details go to the clipboard alone, and a new token needs a yes', async () => {
  const { runtime, boxes, answers } = createFakeRuntime()
  const writeText = vi.spyOn(runtime.clipboard, 'writeText')
  expect(await copyConnectionDetails('a.test', null, runtime)).toBe(false)
  expect(await copyConnectionDetails('a.test', 'Bearer abc', runtime)).toBe(true)
  expect(writeText.mock.calls).toEqual([['Bearer abc']])
  expect(JSON.stringify(boxes)).not.toContain('abc')
  answers.push(1)
  expect([await confirmNewToken(runtime.dialogs), await confirmNewToken(runtime.dialogs)]).toEqual([true, false])
})

test('who wanted a new token hears that the old one still works', async () => {
  const { runtime, boxes, answers } = createFakeRuntime()
  const rotateToken = () => {
    throw new Error('disk full')
  }
  const access = agentAccessFor({ rotateToken } as Partial<AgentAccessControls> as AgentAccessControls, runtime)
  await access.rotateToken()
  expect(boxes).toHaveLength(1)
  answers.push(1)
  await access.rotateToken()
  expect(boxes.at(-1)).toMatchObject({
    message: expect.stringContaining('the old one still works'),
    detail: 'disk full',
  })
})

test('the recent blueprints reach the dock of macOS and the jump list of Windows', async () => {
  const lists = { setDockMenu: vi.fn(), setJumpList: vi.fn() }
  const windows = manager()
  let broken = false
  const publish = (platform: NodeJS.Platform) =>
    createDockRecents({
      lists,
      manager: windows,
      registry,
      platform,
      program: 'studio.exe',
      log: recordingLog(),
      recents: { list: async () => (broken ? Promise.reject(new Error('no cache')) : [recent]) },
    }).refreshDockRecents()
  await publish('linux')
  await publish('win32')
  expect(lists.setJumpList.mock.calls).toEqual([
    [
      'Recent Blueprints',
      [
        {
          title: 'Orders (A.test)',
          description: 'A.test',
          program: 'studio.exe',
          arguments: 'kelm://a.test/blueprints/view/x%20y',
        },
      ],
    ],
  ])
  await publish('darwin')
  const [[dock]] = lists.setDockMenu.mock.calls as [[MenuItem[]]]
  dock[3]!.submenu![0]!.click!()
  expect(windows.showRoute.mock.calls).toEqual([['A.test', '/a.test/blueprints/view/x%20y']])
  broken = true
  await publish('darwin')
  expect(lists.setDockMenu).toHaveBeenCalledTimes(1)
})
