import { expect, test } from 'vitest'
import { applyFilters, formatDuration, formatNumber, getDurationClass, processResults } from './insights'

const NOW = Date.UTC(2027, 0, 2, 12, 30) / 1000
const request = (method: string | undefined, uri: string | undefined, more: object = {}, hoursAgo = 0.5) => ({
  method,
  uri,
  status_code: 200,
  duration: 10,
  _meta: { created: NOW - hoursAgo * 3600 },
  ...more,
})

test('groups the requests of a day by what they asked', () => {
  const results = [
    request('get', '/1/api/stock?id=1', { status_code: 399 }),
    request('post', '/orders', { status_code: 500, duration: 900 }),
    request(undefined, '/stock', { status_code: undefined, duration: 21 }, 23.9),
    request('post', '/orders', { status_code: 400 }, 24),
    request('get', undefined, { duration: undefined }, 1),
  ]
  const found = processResults({ hits: 12_345, results }, NOW)
  const rows = found.endpoints.map(({ key, successful, failed, avgDuration, hourlyRequests }) => {
    const hours = hourlyRequests.flatMap((count, slot) => (count ? [`${slot}:${count}`] : []))
    return [key, successful, failed, avgDuration, hours.join()]
  })
  // Equal counts: the one with the latest request goes first.
  expect(rows).toEqual([
    ['GET:/stock', 1, 1, 16, '0:1,23:1'],
    ['POST:/orders', 0, 2, 455, '23:1'],
    ['GET:/', 1, 0, 0, '22:1'],
  ])
  const { read, found: all, successful, failed, avgDuration, slowest, hourly } = found
  expect([read, all, successful, failed, avgDuration, slowest]).toEqual([5, 12_345, 2, 3, 188, 900])
  expect(hourly.map(({ count }) => count).filter(Boolean)).toEqual([1, 1, 2])
  const hour = String(new Date(NOW * 1000).getHours()).padStart(2, '0')
  expect(hourly.at(-1)!.label).toBe(`${hour}:00`)
})

test('filters by text and method together', () => {
  const results = [request('get', '/Orders'), request('post', '/orders'), request('get', '/stock')]
  const { endpoints } = processResults({ results }, NOW)
  const keys = (text: string, method: string) => applyFilters(endpoints, text, method).map(({ key }) => key)
  expect(keys('ORD', '')).toEqual(['GET:/Orders', 'POST:/orders'])
  expect(keys('ord', 'GET')).toEqual(['GET:/Orders'])
  expect(keys('post', '')).toEqual(['POST:/orders'])
})

test.each([
  [0, '0', '0ms', ''],
  [49, '49', '49ms', 'duration-fast'],
  [50, '50', '50ms', 'duration-normal'],
  [200, '200', '200ms', 'duration-slow'],
  [1000, '1.00k', '1000ms', 'duration-very-slow'],
  [1001, '1.00k', '1.00s', 'duration-very-slow'],
  [2_345_000, '2.35m', '2345.00s', 'duration-very-slow'],
])('%i is written %s in a figure and %s in a row', (value, figure, duration, tone) => {
  expect([formatNumber(value), formatDuration(value), getDurationClass(value)]).toEqual([figure, duration, tone])
})
