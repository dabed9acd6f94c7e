import { messageOf } from '#libs/values'
import type { DesktopRuntime } from '#runtime/types'
import { join } from 'node:path'
import type { Clusters } from '../clusters'
import type { HostEventHub } from '../lib/events'
import { createLogger } from '../lib/logger'
import { hostFromUrl } from '../lib/request-host'
import type { Settings } from '../lib/settings'
import type { HostBridge } from '../lib/types'
import { createAudit } from './mcp/audit'
import { createCredentials } from './mcp/credentials'
import { createIndicator } from './mcp/indicator'
import { createKnowledge } from './mcp/knowledge'
import { createPrompts } from './mcp/prompts'
import { registerAgentAccess } from './mcp/register'
import { createMcpSurface } from './mcp/server'
import { createShow } from './mcp/show'
import { createToolCache } from './mcp/tool-cache'
import { createWorkspace } from './mcp/workspace'
import { createCanvasChannel } from './pictures/canvas-channel'
import { createHiddenWindows } from './pictures/hidden-window'
import { createOffscreenRender } from './pictures/offscreen-render'
import { createScreenshot } from './pictures/screenshot'
import { createStudioTools } from './pictures/studio-tools'
import { createAgentHost } from './process/agent-host'
import { createDrivingTracker } from './process/driving'
import { registerAgent } from './process/register'

/** The operator's way to the door for agents of other programs. */
export type AgentAccessControls = ReturnType<typeof createAgents>['access']

/** Agents that work on clusters: the processes that hold their tools, and the door through which other programs come. */
export function createAgents({
  runtime,
  bridge,
  events,
  settings,
  clusters: { cache, vault, sessionFollowers },
  windows: studioWindows,
  appDir,
  dataFile,
  icon,
}: {
  runtime: DesktopRuntime
  bridge: HostBridge
  events: HostEventHub
  settings: Settings
  clusters: Pick<Clusters, 'cache' | 'vault' | 'sessionFollowers'>
  windows: {
    manager: Parameters<typeof createScreenshot>[0]['windows']
    /** Where the studio's page of a route is loaded from. */
    addressOf(route: string): string
  }
  appDir: string
  dataFile(name: string): string
  /** What stands in the status area while agents can come in; null: nothing does. */
  icon: string | null
}) {
  const { app, clipboard, dialogs, net, shell, tray: trays, windows } = runtime

  const agentHost = createAgentHost({
    entryPath: join(appDir, 'build/agent.js'),
    userDataPath: app.path('userData'),
    vault,
    fetch: net.fetch,
    log: createLogger('agent'),
  })
  const driving = createDrivingTracker({
    broadcast(host, state) {
      for (const { page } of windows.all())
        if (hostFromUrl(page.url()) === host) bridge.push(page, 'onAgentDriving', { host, ...state })
    },
  })
  sessionFollowers.push(registerAgent(bridge, agentHost, driving))

  const log = createLogger('mcp')
  const auditPath = dataFile('mcp-activity.log')
  const core = join(appDir, 'packages/kelm-core-ai')
  const instructions = app.packaged ? join(app.path('resources'), 'kelm-instructions') : join(core, '.claude')

  const canvas = createCanvasChannel(bridge)
  const studioTools = createStudioTools({
    screenshot: createScreenshot({
      windows: studioWindows.manager,
      navigate: (page, route) => events.emit('route-wanted', { page, route, isUnasked: true }),
      canvas,
      log: createLogger('screenshot'),
    }),
    offscreen: createOffscreenRender({
      createHiddenWindow: createHiddenWindows({ windows, addressOf: studioWindows.addressOf }),
      cache,
      canvas,
    }),
    log,
  })

  // One reader, so that what an agent is told and what lies in its folder are the same.
  const prompts = createPrompts({
    commandsDir: join(instructions, 'commands'),
    skillsDir: join(instructions, 'skills'),
    log,
  })
  const workspace = createWorkspace({
    rootDir: join(app.path('documents'), 'Kelm Studio'),
    prompts,
    appVersion: app.version,
    log,
  })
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
    knowledge: createKnowledge({ docsRoot: join(core, 'knowledge/docs'), log }),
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

  const { openPath, showAudit, openWorkspace } = createShow({ dialogs, shell, workspace, auditPath, log })

  /** After each change, so that the menu, the icon and what is stored always say the same. */
  function refresh(): void {
    surface.ownShares()
    void indicator?.update(surface.status(), { showAudit, disable: () => void disable() })
    events.emit('surfaces-outdated')
  }
  function refreshed<T>(answer: T): T {
    refresh()
    return answer
  }
  async function disable(): Promise<boolean> {
    return refreshed(await surface.disable())
  }
  // What is shared depends on who is signed in.
  sessionFollowers.push({ saved: refresh })

  const access = {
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
    surface: access,
    workspace,
    clipboard,
    confirm: async (box, page) => (await dialogs.message(box, windows.of(page) ?? undefined)).button,
    openPath,
    log,
  })

  return {
    access,
    /** Opens the door again when it was open in the last run. Needs the menu; no window waits for it. */
    restore: () =>
      surface
        .restore()
        .then(refresh)
        .catch((error: unknown) => log.error('could not restore the external agent surface:', messageOf(error))),
    stop() {
      agentHost.stopAll()
      driving.stopAll()
      void surface.stop()
      indicator?.destroy()
    },
  }
}
