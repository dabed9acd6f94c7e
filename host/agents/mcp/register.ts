import type { BoxOptions, DesktopRuntime, Page, Sender } from '#runtime/types'
import type { HostBridge, Logger } from '../../lib/types'
import type { McpSurface } from './server'
import type { Workspace } from '../instructions/workspace'

const QUESTIONS = {
  enable: {
    title: 'Allow agent connections',
    message: 'Let agent tools on this machine use Kelm Studio?',
    detail:
      'Kelm Studio will listen on this computer only, and only clusters you share will be reachable. Any program ' +
      'running as you can connect if it has the access token.',
    yes: 'Allow',
  },
  share: {
    title: 'Share this cluster',
    message: 'Share %s with agent tools on this machine?',
    detail:
      'An agent will be able to read and change this cluster using your signed-in session, through the same gates ' +
      'the studio uses. Everything it runs is recorded in the activity log.',
    yes: 'Share',
  },
  rotate: {
    title: 'Regenerate access token',
    message: 'Regenerate the agent access token?',
    detail:
      'Any agent client already configured stops working immediately and has to be given the new connection details.',
    yes: 'Regenerate',
  },
}

/**
 * Lets pages control the access of other programs' agents. A page may show what a cluster wrote, so it never gets the
 * token, and the operator confirms whatever lets more in, in a box that no page can draw or answer. Closing asks
 * nothing.
 */
export function registerAgentAccess(
  bridge: HostBridge,
  {
    surface,
    workspace,
    clipboard,
    confirm,
    openPath,
    openAudit,
    log,
  }: {
    surface: Pick<
      McpSurface,
      'status' | 'enable' | 'disable' | 'allowCluster' | 'denyCluster' | 'clientConfig' | 'rotateToken'
    >
    workspace: Pick<Workspace, 'ensure'>
    clipboard: DesktopRuntime['clipboard']
    /** Asks over the page's window, and answers the index of the button that was pressed. */
    confirm(box: BoxOptions, page: Page): Promise<number>
    openPath(path: string): void
    openAudit(): boolean
    log: Logger
  },
): void {
  let isAsking = false

  /** While one question is open every other counts as cancelled, or a page could pile them up. */
  async function agrees(about: keyof typeof QUESTIONS, { page }: Sender, host = ''): Promise<boolean> {
    if (isAsking) return false
    isAsking = true
    const { yes, message, ...words } = QUESTIONS[about]
    const box = { ...words, message: message.replace('%s', host), buttons: ['Cancel', yes], cancelId: 0 }
    try {
      return (await confirm({ kind: 'warning', ...box }, page)) === 1
    } finally {
      isAsking = false
    }
  }

  bridge.handle('agentsStatus', surface.status)

  bridge.handle('agentsSetEnabled', async (from, wanted) => {
    if (wanted !== true) await surface.disable()
    else if (await agrees('enable', from)) await surface.enable()
    return surface.status()
  })

  bridge.handle('agentsSetShared', async (from, host, wanted) => {
    if (wanted !== true) surface.denyCluster(host)
    else if (await agrees('share', from, host)) {
      // The session that agents get is of whoever signed in last, in another window perhaps.
      if (!bridge.isOfSavedUser(from.page, host)) throw new Error(`somebody else is signed in to ${host}`)
      surface.allowCluster(host)
    }
    return surface.status()
  })

  bridge.handle('agentsCopyConfig', async (_, host) => {
    const details = surface.clientConfig(host)
    if (!details) return false
    await clipboard.writeText(details)
    log.info('connection details for', host, 'copied to the clipboard')
    return true
  })

  bridge.handle('agentsRotateToken', async (from) => (await agrees('rotate', from)) && surface.rotateToken())

  bridge.handle('agentsOpenWorkspace', (_, host) => {
    const refreshed = workspace.ensure(host)
    if (refreshed && refreshed.error === undefined) openPath(refreshed.path)
    return refreshed
  })

  bridge.handle('agentsShowAudit', openAudit)
}
