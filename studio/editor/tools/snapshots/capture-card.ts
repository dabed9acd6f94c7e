import { shallowRef } from 'vue'
import { formatBytes, type Snapshot } from './snapshot'

export interface Capture {
  readonly state: 'capturing' | 'compressing' | 'done' | 'failed'
  readonly title: string
  readonly subtitle: string
  /** Progress in per cent. */
  readonly progress: number
}

/** The progress of a new snapshot. The cluster reports nothing until it is done, so the steps go by the clock. */
export function createCaptureCard() {
  const capture = shallowRef<Capture | null>(null)
  let captureTimers: ReturnType<typeof setTimeout>[] = []

  function stop(): void {
    captureTimers.forEach(clearTimeout)
    captureTimers = []
  }
  const later = (ms: number, next: Capture | null) => captureTimers.push(setTimeout(() => (capture.value = next), ms))

  function end(last: Capture, ms: number): void {
    stop()
    capture.value = last
    later(ms, null)
  }

  return {
    capture,
    stop,

    start(): void {
      stop()
      const [title, subtitle] = ['Capturing', 'Reading every action of this blueprint']
      capture.value = { state: 'capturing', title, subtitle, progress: 8 }
      later(120, { state: 'capturing', title, subtitle, progress: 45 })
      later(700, {
        state: 'compressing',
        title: 'Compressing',
        subtitle: 'Packing the snapshot for storage',
        progress: 90,
      })
    },

    finish({ action_count = 0, compressed_bytes }: Snapshot): void {
      const subtitle = `${action_count} actions${compressed_bytes ? `, ${formatBytes(compressed_bytes)}` : ''}`
      end({ state: 'done', title: 'Captured', subtitle, progress: 100 }, 1600)
    },

    fail: (reason: string): void =>
      end({ state: 'failed', title: 'Capture failed', subtitle: reason, progress: 100 }, 3200),
  }
}
