import { messageOf } from '#libs/values'
import type { DesktopRuntime } from '#runtime/types'
import { existsSync } from 'node:fs'
import { dirname } from 'node:path'
import type { Logger } from '../../lib/types'
import type { Workspace } from '../instructions/workspace'

/** Opens the agents' log and folders for the operator. From the menu and the icon, boxes say why something didn't. */
export function createShow({
  dialogs,
  shell,
  workspace,
  auditPath,
  log,
}: Pick<DesktopRuntime, 'dialogs' | 'shell'> & {
  workspace: Pick<Workspace, 'ensure'>
  auditPath: string
  log: Logger
}) {
  const tell = (kind: 'info' | 'warning', title: string, message: string, ...detail: string[]) =>
    dialogs.message({ kind, title, message, detail: detail.join('\n\n'), buttons: ['OK'] })

  const openPath = (path: string): void =>
    void shell.openPath(path).catch((error: unknown) => log.warn('could not open', `${path}:`, messageOf(error)))

  /** False: no agent has run a tool yet, so there is no log. */
  function openAudit(): boolean {
    if (!existsSync(auditPath)) return false
    // Without a program for such a file, its folder is opened.
    void shell.openPath(auditPath).catch(() => openPath(dirname(auditPath)))
    return true
  }

  return {
    openPath,
    openAudit,

    async showAudit(): Promise<void> {
      if (openAudit()) return
      const detail = `Every tool an outside agent runs is written to ${auditPath}.`
      await tell('info', 'Agent activity', 'No external agent activity has been recorded yet.', detail)
    },

    async openWorkspace(host: string): Promise<void> {
      const made = workspace.ensure(host)
      if (!made) return
      if (made.error !== undefined) {
        const message = `Kelm Studio could not write the workspace for ${host}.`
        await tell('warning', 'Could not prepare the workspace', message, made.path, made.error)
        return
      }
      if (made.created) {
        await tell(
          'info',
          'Agent workspace ready',
          `Created a workspace for ${host}.`,
          made.path,
          "Open this folder in Claude Code and the session gets Kelm's skills and slash commands automatically. It " +
            'holds instructions only, never a token, so it is safe to keep your own notes here. Start with ' +
            '/kelm-tour, and read CLAUDE.md if the tools are not connected yet.',
        )
      }
      openPath(made.path)
    },
  }
}
