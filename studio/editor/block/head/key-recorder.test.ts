// @vitest-environment happy-dom
import { keyboardHeld } from '#core/window/desktop'
import { afterEach, expect, it, vi } from 'vitest'
import { createKeyRecorder } from './key-recorder'

const written = vi.fn()
const recorder = createKeyRecorder(window, written)
const { recordingKey, startRecordingKey, stopRecordingKey } = recorder
const shortcut = vi.fn()

function press(type: 'keydown' | 'keyup', key: string, repeat = false): void {
  const event = new KeyboardEvent(type, { key, code: key, repeat, bubbles: true, cancelable: true })
  document.body.dispatchEvent(event)
}

afterEach(() => {
  stopRecordingKey()
  vi.clearAllMocks()
})

it('records what is held together, once each, and keeps it from the page', () => {
  window.addEventListener('keydown', shortcut)
  startRecordingKey('a')
  startRecordingKey('b')
  expect([recordingKey.value, keyboardHeld()]).toEqual(['a', true])
  press('keyup', 'Enter')
  press('keydown', 'Control')
  press('keydown', 'Control', true)
  press('keydown', 'Delete')
  press('keyup', 'Control')
  expect(written).not.toHaveBeenCalled()
  press('keyup', 'Delete')
  expect(written).toHaveBeenCalledExactlyOnceWith('a', ['Control', 'Delete'])
  expect([recordingKey.value, keyboardHeld()]).toEqual(['', false])
  expect(shortcut).not.toHaveBeenCalled()
  press('keydown', 'Delete')
  expect(shortcut).toHaveBeenCalledOnce()
  window.removeEventListener('keydown', shortcut)
})

it('ends with the command key, which hides the release of others', () => {
  startRecordingKey('a')
  press('keydown', 'Meta')
  press('keydown', 's')
  press('keyup', 'Meta')
  expect(written).toHaveBeenCalledWith('a', ['Meta', 's'])
})

it('keeps the old binding on Escape, and when the window loses the keyboard', () => {
  startRecordingKey('a')
  press('keydown', 'a')
  press('keydown', 'Escape')
  startRecordingKey('b')
  press('keydown', 'b')
  window.dispatchEvent(new Event('blur'))
  press('keyup', 'b')
  expect([recordingKey.value, written.mock.calls]).toEqual(['', []])
})
