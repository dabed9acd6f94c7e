// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import { createApp, h, nextTick, reactive } from 'vue'
import { deviceFrom } from '../model/records'
import { CONTROLS } from './controls'
import DeviceControl from './DeviceControl.vue'
import type { Commands } from './use-commands'

test('a slider stays where it was left, whatever is reported of the steps before', async () => {
  vi.useFakeTimers()
  document.body.innerHTML = '<div id="app"></div>'
  const device = reactive(deviceFrom({ id: 'lamp', state: { brightness: 80 } }))
  const commands = reactive({ isBusy: false, refusal: null, send: () => (commands.refusal = null) } as Commands)
  const app = createApp(() => h(DeviceControl, { control: CONTROLS[0]!, device, commands }))
  app.mount('#app')
  const slider = document.querySelector('input')!
  const leaveAt = (value: number) => {
    slider.value = String(value)
    for (const type of ['input', 'change']) slider.dispatchEvent(new Event(type))
  }
  const after = async (change: () => void) => {
    change()
    await nextTick()
    return Number(slider.value)
  }

  leaveAt(79)
  leaveAt(75)
  expect(await after(() => (device.state.brightness = 79))).toBe(75)
  expect(await after(() => (device.state.brightness = 75))).toBe(75)
  // From here on the slider follows the device again.
  expect(await after(() => (device.state.brightness = 30))).toBe(30)

  leaveAt(50)
  expect(await after(() => (commands.refusal = { sentence: 'No.' }))).toBe(30)
  expect(await after(() => leaveAt(60))).toBe(60)
  // A device that never confirms a value has not obeyed. Its time begins once it was told.
  commands.isBusy = true
  expect(await after(() => vi.advanceTimersByTime(9_000))).toBe(60)
  commands.isBusy = false
  expect(await after(() => vi.advanceTimersByTime(9_000))).toBe(30)
  app.unmount()
  vi.useRealTimers()
})
