import type { AgentAccessStatus, ClusterRecord } from '#libs/records'
import { messageOf } from '#libs/values'
import type { DesktopRuntime, Dialogs, MenuItem } from '#runtime/types'
import type { AgentAccessControls } from '../../agents'
import { NO_CLUSTERS, orNone } from './choices'

/** What the menu asks of the surface through which agents of other programs reach the clusters. */
export interface AgentAccess {
  status(): AgentAccessStatus
  enable(): Promise<unknown>
  disable(): Promise<unknown>
  allowCluster(host: string): unknown
  denyCluster(host: string): unknown
  copyConfig(host: string): unknown
  rotateToken(): Promise<unknown>
  showAudit(): unknown
  openWorkspace(host: string): unknown
}

export interface AgentAccessActions {
  toggle(): void
  expose(host: string, exposed: boolean): void
  copyConfig(host: string): void
  openWorkspace(host: string): void
  showAudit(): void
  rotateToken(): void
}

/** Switching the surface on shares no cluster: those are two separate switches. */
export function buildMcpSubmenu(
  status: AgentAccessStatus,
  clusters: readonly ClusterRecord[],
  actions: AgentAccessActions,
): MenuItem[] {
  const { enabled, running, port, lastError } = status
  const shared = clusters.map(({ host }): MenuItem => {
    const exposed = status.clusters.includes(host.toLowerCase())
    return {
      label: exposed ? `${host} (shared)` : host,
      submenu: [
        {
          label: 'Share this cluster with agents',
          type: 'checkbox',
          checked: exposed,
          click: () => actions.expose(host, !exposed),
        },
        { label: 'Copy Connection Details', enabled: running && exposed, click: () => actions.copyConfig(host) },
        { label: 'Open Agent Workspace', click: () => actions.openWorkspace(host) },
      ],
    }
  })
  const stopped = lastError ? `Not running: ${lastError}` : 'Not running'

  return [
    {
      label: 'Accept connections from agents on this machine',
      type: 'checkbox',
      checked: enabled,
      click: actions.toggle,
    },
    { label: running ? `Listening on 127.0.0.1:${port} (this machine only)` : stopped, enabled: false },
    { type: 'separator' },
    ...orNone(shared, NO_CLUSTERS),
    { type: 'separator' },
    { label: 'Show Activity Log', click: actions.showAudit },
    { label: 'Regenerate Access Token…', enabled, click: actions.rotateToken },
  ]
}

/** Copies connection details, which hold the token, to the clipboard and nowhere else. False: there are none. */
export async function copyConnectionDetails(
  host: string,
  details: string | null,
  { clipboard, dialogs }: Pick<DesktopRuntime, 'clipboard' | 'dialogs'>,
): Promise<boolean> {
  if (!details) return false
  await clipboard.writeText(details)
  await dialogs.message({
    kind: 'info',
    title: 'Connection details copied',
    message: `Connection details for ${host} are on the clipboard.`,
    detail:
      'They include an access token that can use this cluster through your signed-in session. Paste them into ' +
      'one agent client and do not share them.',
    buttons: ['OK'],
  })
  return true
}

export async function confirmNewToken(dialogs: Pick<Dialogs, 'message'>): Promise<boolean> {
  const { button } = await dialogs.message({
    kind: 'warning',
    title: 'Regenerate access token',
    message: 'Regenerate the external agent access token?',
    detail:
      'Any agent client already configured stops working immediately and has to be given the new connection ' +
      'details.',
    buttons: ['Cancel', 'Regenerate'],
    cancelId: 0,
  })
  return button === 1
}

/** The access for agents of other programs as the menu uses it: with its questions and messages. */
export function agentAccessFor(
  controls: AgentAccessControls,
  runtime: Pick<DesktopRuntime, 'clipboard' | 'dialogs'>,
): AgentAccess {
  const orSay =
    <Args extends unknown[]>(message: string, action: (...args: Args) => Promise<unknown>) =>
    async (...args: Args): Promise<void> => {
      try {
        await action(...args)
      } catch (error) {
        await runtime.dialogs.message({ kind: 'warning', message, detail: messageOf(error), buttons: ['OK'] })
      }
    }
  return {
    ...controls,
    copyConfig: orSay('The connection details could not be copied.', async (host: string) =>
      copyConnectionDetails(host, controls.clientConfig(host), runtime),
    ),
    rotateToken: orSay(
      'The access token could not be replaced, so the old one still works.',
      async () => (await confirmNewToken(runtime.dialogs)) && controls.rotateToken(),
    ),
  }
}
