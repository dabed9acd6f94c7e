import { messageOf } from '#libs/values'
import type { DesktopRuntime } from '#runtime/types'
import type { Clusters } from '../../clusters'
import type { HostEventHub } from '../../lib/events'
import { createLogger } from '../../lib/logger'
import type { Settings } from '../../lib/settings'
import type { HostBridge } from '../../lib/types'
import type { Prompts } from '../instructions/prompts'
import type { Workspace } from '../instructions/workspace'
import type { StudioTools } from '../pictures/studio-tools'
import type { DrivingTracker } from '../process/driving'
import type { AgentHost } from '../process/types'
import { createAudit } from './audit'
import { createCredentials } from './credentials'
import { createIndicator } from './indicator'
import type { Knowledge } from './protocol'
import { registerAgentAccess } from './register'
import { createMcpSurface } from './server'
import { createShow } from './show'
import { createToolCache } from './tool-cache'

/** The door for agents of other programs, with all that lets the operator see and close it. */
export function createAgentAccess({
  runtime: { app, clipboard, dialogs, shell, tray: trays, windows },
  bridge,
  events,
  settings,
  clusters: { vault, sessionFollowers },
  agentHost,
  driving,
  studioTools,
  prompts,
  knowledge,
  workspace,
  dataFile,
  icon,
}: {
  runtime: DesktopRuntime
  bridge: HostBridge
  events: HostEventHub
  settings: Settings
  clusters: Pick<Clusters, 'vault' | 'sessionFollowers'>
  agentHost: AgentHost
  driving: DrivingTracker
  studioTools: StudioTools
  prompts: Prompts
  knowledge: Knowledge
  workspace: Workspace
  dataFile(name: string): string
  /** The icon for the status area while agents can connect; null: none is shown. */
  icon: string | null
}) {
  const log = createLogger('mcp')
  const auditPath = dataFile('mcp-activity.log')
  const surface = createMcpSurface({
    settings,
    credentials: createCredentials({ tokenPath: dataFile('mcp-token'), log }),
    namesOf(cluster) {
      const { user, username } = vault.userOf(cluster)
      return [user, username].filter(Boolean)
    },
    agentHost,
    audit: createAudit({ auditPath, log }),
    toolCache: createToolCache({ cachePath: dataFile('mcp-tools.json'), appVersion: app.version, log }),
    knowledge,
    prompts,
    studioTools,
    driving,
    callContext(cluster) {
      const folder = workspace.pathFor(cluster)
      return { surface: 'external', roots: folder ? [folder] : [] }
    },
    appVersion: app.version,
    log,
  })
  const indicator = icon === null ? null : createIndicator({ trays, icon, log })

  const { openPath, openAudit, showAudit, openWorkspace } = createShow({ dialogs, shell, workspace, auditPath, log })

  /** Called after each change, so that pages, the menu, the icon and what is stored always say the same. */
  function refresh(): void {
    surface.ownShares()
    const status = surface.status()
    void indicator?.update(status, { showAudit, disable: () => void disable() })
    for (const { page } of windows.all()) bridge.push(page, 'onAgentsChanged', status)
    events.emit('surfaces-outdated')
  }
  function refreshed<T>(answer: T): T {
    refresh()
    return answer
  }
  async function disable(): Promise<boolean> {
    return refreshed(await surface.disable())
  }
  // The shares that count depend on who is signed in.
  sessionFollowers.push({ saved: refresh })

  const controls = {
    status: surface.status,
    enable: () => surface.enable().then(refreshed),
    disable,
    allowCluster: (host: unknown) => refreshed(surface.allowCluster(host)),
    denyCluster: (host: unknown) => refreshed(surface.denyCluster(host)),
    clientConfig: surface.clientConfig,
    rotateToken: surface.rotateToken,
    showAudit,
    openWorkspace,
  }
  registerAgentAccess(bridge, {
    surface: controls,
    workspace,
    clipboard,
    confirm: async (box, page) => (await dialogs.message(box, windows.of(page) ?? undefined)).button,
    openPath,
    openAudit,
    log,
  })

  return {
    controls,
    /** Lets agents in again, if they could come in during the last run. Needs the menu; no window waits for it. */
    restore: () =>
      surface
        .restore()
        .then(refresh)
        .catch((error: unknown) => log.error('could not restore the external agent surface:', messageOf(error))),
    stop() {
      void surface.stop()
      indicator?.destroy()
    },
  }
}
