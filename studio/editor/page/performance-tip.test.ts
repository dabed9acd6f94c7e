import { Utils } from '#core/utils'
import { expect, test, vi } from 'vitest'
import { createState } from '../ground/state'
import { createPerformanceTip } from './performance-tip'

test.each([
  ['where the hardware may slow it down', { tips_introduction: '1' }, true, true],
  ['never without the introduction', {}, true, false],
  ['not after it was dismissed', { tips_introduction: '1', hardware_acceleration_dismissed: '1' }, true, false],
  ['not where a program draws', { tips_introduction: '1' }, false, false],
])('the tip is shown %s', (_, stored: Record<string, string>, accelerated, expected) => {
  vi.spyOn(Utils, 'checkHardwareAccelerationStatus').mockReturnValue(accelerated)
  const { state } = createState(false)
  const panels: Parameters<typeof createPerformanceTip>[0]['panels'] = []
  createPerformanceTip({ panels, state }, { getItem: (key) => stored[key] ?? null, setItem() {} })
  expect(panels[0]!.shown()).toBe(false)
  state.isLoading = false
  expect(panels[0]!.shown()).toBe(expected)
})
