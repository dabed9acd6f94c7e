import type { DesktopRuntime } from '#runtime/types'
import { join } from 'node:path'
import type { Clusters } from '../clusters'
import type { HostEventHub } from '../lib/events'
import { createLogger } from '../lib/logger'
import { hostFromUrl } from '../lib/request-host'
import type { Settings } from '../lib/settings'
import type { HostBridge } from '../lib/types'
import { createKnowledge } from './instructions/knowledge'
import { createPrompts } from './instructions/prompts'
import { createWorkspace } from './instructions/workspace'
import { createAgentAccess } from './mcp'
import { createCanvasChannel } from './pictures/canvas-channel'
import { createHiddenWindows } from './pictures/hidden-window'
import { createOffscreenRender } from './pictures/offscreen-render'
import { createScreenshot } from './pictures/screenshot'
import { createStudioTools } from './pictures/studio-tools'
import { createAgentHost } from './process/agent-host'
import { createDrivingTracker } from './process/driving'
import { registerAgent } from './process/register'

export type Agents = ReturnType<typeof createAgents>

/** The operator's way to the door for agents of other programs. */
export type AgentAccessControls = ReturnType<typeof createAgentAccess>['controls']

/**
 * Agents that work on clusters: the processes that hold their tools, what agents are told, and the door through which
 * other programs come.
 */
export function createAgents({
  runtime,
  bridge,
  events,
  settings,
  clusters,
  windows: studioWindows,
  appDir,
  env,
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
    /** The address of the studio's page for a route. */
    addressOf(route: string): string
  }
  appDir: string
  /** The host's own environment variables; agent processes get some of them. */
  env: NodeJS.ProcessEnv
  dataFile(name: string): string
  /** The icon for the status area while agents can connect; null: none is shown. */
  icon: string | null
}) {
  const { app, net, windows } = runtime

  const agentHost = createAgentHost({
    entryPath: join(appDir, 'build/agent.js'),
    userDataPath: app.path('userData'),
    parentEnv: env,
    vault: clusters.vault,
    fetch: net.fetch,
    log: createLogger('agent'),
  })
  const driving = createDrivingTracker({
    broadcast(host, state) {
      for (const { page } of windows.all())
        if (hostFromUrl(page.url()) === host) bridge.push(page, 'onAgentDriving', { host, ...state })
    },
  })
  clusters.sessionFollowers.push(registerAgent(bridge, agentHost, driving))

  const log = createLogger('mcp')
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
      cache: clusters.cache,
      canvas,
    }),
    log,
  })

  const core = join(appDir, 'packages/kelm-core-ai')
  const instructions = app.packaged ? join(app.path('resources'), 'kelm-instructions') : join(core, '.claude')
  const knowledge = createKnowledge({ docsRoot: join(core, 'knowledge/docs'), log })
  // Shared, so that an agent is told the same as the files in its folder say.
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

  const access = createAgentAccess({
    runtime,
    bridge,
    events,
    settings,
    clusters,
    agentHost,
    driving,
    studioTools,
    prompts,
    knowledge,
    workspace,
    dataFile,
    icon,
  })

  return {
    agentHost,
    access,
    stop() {
      agentHost.stopAll()
      driving.stopAll()
      access.stop()
    },
  }
}
