import type { AgentAccessStatus } from '#libs/records'
import { messageOf } from '#libs/values'
import type { Tray, Trays } from '#runtime/types'
import type { Logger } from '../../lib/types'

export interface Indicator {
  update(status: AgentAccessStatus, actions: { showAudit(): void; disable(): void }): Promise<void>
  destroy(): void
}

/**
 * An icon that stands in the status area exactly while agents can come in, since the studio's windows may all be
 * closed. A desktop without a place for it costs one warning and nothing else.
 */
export function createIndicator({ trays, icon, log }: { trays: Trays; icon: string; log: Logger }): Indicator {
  let shown: { tooltip: string; tray: Promise<Tray> } | null = null

  function destroy(): void {
    shown?.tray.then((tray) => tray.destroy()).catch(() => {})
    shown = null
  }

  return {
    async update({ running, port, clusters }, { showAudit, disable }) {
      if (!running) return destroy()
      const shared = clusters.length === 1 ? '1 cluster shared' : `${clusters.length} clusters shared`
      const tooltip = `Kelm Studio is accepting agent connections on 127.0.0.1:${port} (${shared})`
      // An icon's tooltip can't be changed, so another tooltip needs another icon.
      if (shown?.tooltip === tooltip) return
      destroy()
      const now = (shown = { tooltip, tray: trays.create({ id: 'kelm-studio-agents', icon, tooltip }) })
      try {
        const tray = await now.tray
        if (shown === now)
          tray.setMenu([
            { label: tooltip, enabled: false },
            { type: 'separator' },
            { label: 'Show Activity Log', click: showAudit },
            { label: 'Stop Accepting Connections', click: disable },
          ])
      } catch (error) {
        log.warn('could not show the external agent indicator:', messageOf(error))
      }
    },
    destroy,
  }
}
