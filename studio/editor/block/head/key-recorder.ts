import { holdKeyboard } from '#core/window/desktop'
import { shallowRef } from 'vue'
import { createLifetime, type Lifetime } from '#core/events/lifetime'

/** Records which keys are pressed together, for one block at a time. */
export function createKeyRecorder(page: EventTarget, write: (guid: string, binding: readonly string[]) => void) {
  /** The block that records. */
  const recordingKey = shallowRef('')
  let recording: Lifetime | null = null

  function stopRecordingKey(): void {
    recording?.dispose()
    recording = null
    recordingKey.value = ''
  }

  function startRecordingKey(guid: string): void {
    if (recording) return
    const pressed: string[] = []
    const held = new Set<string>()
    const take = (event: KeyboardEvent) => {
      event.preventDefault()
      event.stopPropagation()
    }
    const down = (event: KeyboardEvent) => {
      take(event)
      if (event.key === 'Escape') return stopRecordingKey()
      if (event.repeat || held.has(event.code)) return
      held.add(event.code)
      pressed.push(event.key)
    }
    const up = (event: KeyboardEvent) => {
      take(event)
      // The key that was still down when recording began, say Enter on the line itself, is no part of the binding.
      if (!held.delete(event.code)) return
      // A Mac doesn't tell when keys are released while the command key is down.
      if (event.key === 'Meta') held.clear()
      if (held.size) return
      stopRecordingKey()
      write(guid, pressed)
    }

    recordingKey.value = guid
    recording = createLifetime()
    recording.own(holdKeyboard('key-recorder'))
    recording.listen(page, 'keydown', down, { capture: true })
    recording.listen(page, 'keyup', up, { capture: true })
    // Keys released in another window are never heard of here.
    recording.listen(page, 'blur', stopRecordingKey)
  }

  return { recordingKey, startRecordingKey, stopRecordingKey }
}
