import type { DebugLogReport } from '#libs/records'
import { reactive } from 'vue'
import { ClusterRest } from '#core/cluster/cluster-rest'
import { debugLogPreview, debugLogSave } from '#core/window/desktop'

/** The debug log that the operator may attach: read when asked for, and sent exactly as it was shown. */
export function createFeedbackLog() {
  let ticket = 0
  const log = reactive({
    attached: false,
    state: 'idle' as 'idle' | 'loading' | 'ready' | 'failed',
    report: null as DebugLogReport | null,
    shown: false,
    saved: false,

    toggle(attached: boolean): void {
      log.attached = attached
      if (attached) return void log.load()
      ticket++
      Object.assign(log, { state: 'idle', report: null, shown: false, saved: false })
    },

    async load(): Promise<void> {
      Object.assign(log, { state: 'loading', saved: false })
      const own = ++ticket
      const report = await debugLogPreview(ClusterRest.customHost)
      if (own !== ticket) return
      const isReadable = typeof report?.text === 'string'
      Object.assign(log, { report: isReadable ? report : null, state: isReadable ? 'ready' : 'failed' })
    },

    async save(): Promise<void> {
      log.saved = await debugLogSave(ClusterRest.customHost)
    },

    textToSend: (): string | null => (log.state === 'ready' ? (log.report?.text ?? null) : null),
  })
  return log
}
