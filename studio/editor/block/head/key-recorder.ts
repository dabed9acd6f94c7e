import { holdKeyboard } from '#core/window/desktop'
import { shallowRef } from 'vue'
import { createLifetime, type Lifetime } from '#core/events/lifetime'

/** Records which keys are pressed together, for one block at a time. */
export function createKeyRecorder(page: EventTarget, write: (guid: string, binding: readonly string[]) => void) {
  /** The guid of the block for which keys are recorded. Empty if there is none. */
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
      // Ignores the release of a key that was pressed before the recording, such as Enter on the line itself.
      if (!held.delete(event.code)) return
      // While the command key is down, a Mac doesn't report the release of other keys.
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
    // Keys that are released in another window are never reported here, so the recording ends.
    recording.listen(page, 'blur', stopRecordingKey)
  }

  return { recordingKey, startRecordingKey, stopRecordingKey }
}
