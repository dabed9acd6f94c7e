import type { SessionFollower } from '../../clusters/session-followers'
import type { HostBridge } from '../../lib/types'
import type { DrivingTracker } from './driving'
import type { AgentHost } from './types'

/**
 * Lets pages use the tools of their own cluster. Pages show what the cluster sends, so they get no folder of this
 * machine. Answers a follower of the sessions: a running process still holds the token that it began with.
 */
export function registerAgent(bridge: HostBridge, agentHost: AgentHost, driving: DrivingTracker): SessionFollower {
  bridge.handle('agentList', (_, host) => agentHost.listTools(host))
  bridge.handle('agentCall', (_, host, name, args) => {
    driving.toolCalled(host, name)
    return agentHost.callTool(host, String(name), args ?? {}, { surface: 'renderer' })
  })
  bridge.handle('agentStatus', (_, host) => agentHost.status(host))
  return { saved: agentHost.stop, removed: agentHost.stop }
}
