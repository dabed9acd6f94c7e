import { describe, expect, test, vi } from 'vitest'
import { computed } from 'vue'
import { Format } from './format'

test.each<[args: Parameters<typeof Format.number>, text: string]>([
  [[1234.5], '1235'],
  [[1234.5, 1, 2, 'dot', 'comma'], '1.234,50'],
  [[1234567, 1000, 1, 'comma', 'dot'], '1,234.6'],
  [[1234567, 1, 0, ' '], '1 234 567'],
  [[1.005, 1, 2], '1,01'],
  [[7, 2, 0, 'none', 'comma', 'floor'], '3'],
  [[7.01, 1, 0, 'none', 'comma', 'ceil'], '8'],
  [[-0.2], '0'],
  [[-1234.5, 1, 1, 'dot'], '-1.234,5'],
  [['nothing'], '0'],
])('number(%j) is %s', (args, text) => {
  expect(Format.number(...args)).toBe(text)
})

test.each([
  [1234, '1.2k'],
  [1_500_000, '1.5m'],
  ['2500000000', '2.5b'],
  [999, '999'],
  ['many', 'many'],
  ['', '0'],
  [undefined, '0'],
])('compactNumber(%j) is %s', (value, text) => {
  expect(Format.compactNumber(value)).toBe(text)
})

test('amounts survive the way into a text and back', () => {
  expect(Format.price(12500)).toBe('12,50')
  expect(Format.decimal(1234)).toBe('12,34')
  expect(Format.priceFromString('€ 19,99')).toBe(19990)
  expect(Format.priceFromString('12')).toBe(12000)
  expect(Format.priceFromString('')).toBe(0)
  expect(Format.decimalToString('19,99 or so')).toBe(1999)
})

describe('times', () => {
  const now = new Date(2024, 2, 5, 9, 7, 31)
  const at = (secondsAgo: number) => now.getTime() / 1000 - secondsAgo

  test('are written in local time, recent ones in words', () => {
    vi.useFakeTimers({ now })
    expect(Format.time(at(0))).toBe('09:07')
    expect(Format.date(at(0))).toBe('05-03-2024')
    expect(Format.dateCustom(at(0), 'DD-MM-YYYY HH:mm:ss')).toBe('05-03-2024 09:07:31')
    expect(Format.dateHuman(at(300))).toBe('5 minutes ago')
    expect(Format.dateHuman(at(3 * 86_400))).toBe('3 days ago')
    expect(Format.dateHuman(at(3 * 86_400 + 1))).toBe('02-03-2024 09:07')
    expect(Format.readableNowPlusSeconds(300)).toBe('5 minutes')
    vi.useRealTimers()
  })

  test('that are told in words move on by themselves', async () => {
    vi.useFakeTimers({ now })
    vi.resetModules()
    const { Format: watched } = await import('./format')
    const shown = computed(() => [watched.ago(at(300)), watched.dateHuman(at(300))])
    expect(shown.value).toEqual(['5 minutes ago', '5 minutes ago'])
    vi.advanceTimersByTime(86_400_000)
    expect(shown.value).toEqual(['a day ago', 'a day ago'])
    vi.useRealTimers()
  })
})
