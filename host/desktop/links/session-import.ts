import { decodeHandoffPayload } from '#libs/handoff'
import { isSafeHost } from '#libs/safe-host'
import { withoutRepeats } from '#libs/without-repeats'
import type { Dialogs } from '#runtime/types'
import type { ClusterRegistry } from '../../clusters/clusters'
import type { Logger } from '../../lib/types'
import type { Vault } from '../../clusters/vault'
import type { WindowManager } from '../windows/window-manager'

/**
 * Takes over the sessions that a browser hands to the desktop in a link. Any page can send such a link, so nothing is
 * stored before the operator has agreed, in a dialog that no page can answer.
 */
export function createSessionImport({
  dialogs,
  vault,
  registry,
  manager,
  onSave,
  onRemembered,
  log,
}: {
  dialogs: Pick<Dialogs, 'message'>
  vault: Pick<Vault, 'save'>
  registry: Pick<ClusterRegistry, 'remember'>
  manager: Pick<WindowManager, 'openCluster'>
  /** A session was stored, as by a sign-in. */
  onSave(host: string): void | Promise<void>
  onRemembered(): void
  log: Logger
}): (payload: string) => Promise<void> {
  return withoutRepeats(async (payload) => {
    const handoff = decodeHandoffPayload(payload)
    if (!handoff) return log.warn('refusing a session handoff with an unusable payload')
    const sessions = handoff.sessions.filter(({ host }) => isSafeHost(host))
    const [first] = sessions
    if (!first) return log.warn('refusing a session handoff: no safe hosts in it')

    const one = sessions.length === 1
    const { button } = await dialogs.message({
      kind: 'question',
      buttons: ['Import sessions', 'Cancel'],
      cancelId: 1,
      message: `Import ${sessions.length} session${one ? '' : 's'} from the web studio?`,
      detail: `${sessions.map(({ host }) => host).join('\n')}\n\nKelm Studio will sign in to ${
        one ? 'this cluster' : 'these clusters'
      } with the sessions your browser is holding. Only accept this if you clicked "Open in Kelm Studio" yourself.`,
    })
    if (button !== 0) return log.info('operator declined the session handoff')

    for (const session of sessions) {
      const { host } = session
      if (!vault.save(session)) {
        log.warn('session for', host, 'could not be stored')
        continue
      }
      registry.remember(host)
      onRemembered()
      await onSave(host)
    }
    manager.openCluster(first.host)
  })
}
