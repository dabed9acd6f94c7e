import { AGENT_ACCESS_OFF } from '#libs/bridge'
import type { AgentAccessStatus, ClusterRecord, MenuActionName, OpenClusterEntry, UpdateStatus } from '#libs/records'
import type { MenuItem, Role } from '#runtime/types'
import type { RecentBlueprint } from './recents'
import { buildMcpSubmenu } from './agent-access'
import type { AgentAccessActions } from './agent-access'
import { clusterChoices, clusterItem, recentChoices } from './choices'

/** Everything that the menu shows. */
export interface MenuFacts {
  platform: NodeJS.Platform
  clusters: readonly ClusterRecord[]
  openWindows: readonly OpenClusterEntry[]
  recents?: readonly RecentBlueprint[]
  mcp?: AgentAccessStatus
  updater?: Pick<UpdateStatus, 'state' | 'version'> | null
  isDev?: boolean
}

/** Everything that the menu does. An action that is null can't be done here and has no item. */
export interface MenuActions {
  newWindow(): void
  openCluster(host: string): void
  focusCluster(host: string): void
  openRecent(recent: RecentBlueprint): void
  /** Sends the action to the page of the window in front. */
  send(action: MenuActionName): void
  openDocumentation(): void
  checkForUpdates(): void
  installUpdate(): void
  openAssistant: (() => void) | null
  agentAccess: AgentAccessActions | null
}

const SEPARATOR: MenuItem = { type: 'separator' }
const roles = (...names: (Role | '-')[]): MenuItem[] => names.map((role) => (role === '-' ? SEPARATOR : { role }))

export function updateItem(
  updater: MenuFacts['updater'],
  { checkForUpdates, installUpdate }: Pick<MenuActions, 'checkForUpdates' | 'installUpdate'>,
): MenuItem {
  const items: Record<UpdateStatus['state'], MenuItem> = {
    unsupported: { label: 'Check for Updates (unavailable in development)', enabled: false },
    manual: { label: 'Check for Updates (not automatic on Linux)', enabled: false },
    downloading: { label: 'Downloading Update…', enabled: false },
    downloaded: {
      label: `Restart to Update${updater?.version ? ` to ${updater.version}` : ''}`,
      click: installUpdate,
    },
    error: { label: 'Check for Updates… (last check failed)', click: checkForUpdates },
    idle: { label: 'Check for Updates…', click: checkForUpdates },
  }
  return items[updater?.state ?? 'unsupported']
}

export function buildMenuTemplate(facts: MenuFacts, actions: MenuActions): MenuItem[] {
  const { platform, clusters, openWindows, recents = [], mcp = AGENT_ACCESS_OFF, updater, isDev = false } = facts
  const { agentAccess, openAssistant, send } = actions
  const mac = platform === 'darwin'
  const onMac = (...items: MenuItem[]): MenuItem[] => (mac ? items : [])
  const elsewhere = (...items: MenuItem[]): MenuItem[] => (mac ? [] : items)
  /** An item that the page in front carries out, in `studio/core/window/menu-actions.ts`. */
  const sends = (label: string, action: MenuActionName, accelerator?: string): MenuItem => ({
    label,
    accelerator,
    click: () => send(action),
  })

  const update = updateItem(updater, actions)
  const access: MenuItem[] = agentAccess
    ? [{ label: 'External Agent Access', submenu: buildMcpSubmenu(mcp, clusters, agentAccess) }]
    : []
  const windows = openWindows.map(({ host }, index): MenuItem => ({
    ...clusterItem(host, clusters, () => actions.focusCluster(host)),
    ...(index < 9 && { accelerator: `Mod+${index + 1}` }),
  }))

  return [
    ...onMac({
      label: 'Kelm Studio',
      submenu: [
        ...roles('about'),
        update,
        SEPARATOR,
        sends('Settings…', 'settings', 'Mod+Comma'),
        ...access,
        SEPARATOR,
        ...roles('hide', 'hideOthers', 'showAll', '-', 'quit'),
      ],
    }),
    {
      label: 'File',
      submenu: [
        { label: 'New Window', accelerator: 'Mod+N', click: actions.newWindow },
        { label: 'Open Cluster', submenu: clusterChoices(clusters, actions.openCluster) },
        { label: 'Recent Blueprints', submenu: recentChoices(recents, clusters, actions.openRecent) },
        ...elsewhere(SEPARATOR, sends('Settings', 'settings', 'Mod+Comma'), ...access),
        SEPARATOR,
        sends('Sign Out…', 'sign-out'),
        SEPARATOR,
        ...roles(mac ? 'close' : 'quit'),
      ],
    },
    { label: 'Edit', submenu: roles('undo', 'redo', '-', 'cut', 'copy', 'paste', 'selectAll') },
    {
      label: 'View',
      submenu: [
        ...roles('reload', 'forceReload', '-', 'zoomReset', 'zoomIn', 'zoomOut', '-', 'fullscreen'),
        ...(isDev ? roles('-', 'devTools') : []),
      ],
    },
    {
      label: 'Blueprint',
      submenu: [
        sends('Find in Blueprint…', 'find', 'Mod+F'),
        sends('Fit to View', 'fit', 'Mod+Shift+F'),
        SEPARATOR,
        // No shortcuts here: the canvas has single letters, which would fire while the operator types.
        sends('Tidy', 'tidy'),
        sends('Arrange', 'arrange'),
        SEPARATOR,
        sends('Copy Link', 'copy-link', 'Mod+Shift+L'),
      ],
    },
    {
      label: 'Window',
      submenu: [
        ...roles('minimize', 'zoom'),
        ...(openAssistant ? [SEPARATOR, { label: 'Assistant', accelerator: 'Mod+Shift+J', click: openAssistant }] : []),
        ...(windows.length > 0 ? [SEPARATOR, ...windows] : []),
      ],
    },
    {
      label: 'Help',
      submenu: [
        { label: 'Kelm Documentation', click: actions.openDocumentation },
        sends("What's New", 'whats-new'),
        ...elsewhere(SEPARATOR, update),
      ],
    },
  ]
}
