import { Format } from '#core/text/format'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { address } from './address'
import { getApiDeviceIcon, getApiDeviceTitle } from './devices'
import { getCountryCodeFromLanguage, getLanguageName } from './languages'
import * as texts from './texts'
import * as times from './times'
import * as users from './users'

const at = (...when: [number, number, number, number, number]) => new Date(...when).getTime() / 1000
const NOW = at(2024, 2, 5, 12, 0)
beforeEach(() => void vi.useFakeTimers({ now: NOW * 1000, toFake: ['Date'] }))
afterEach(() => void vi.useRealTimers())

/** One row for each case: the expected text, then the arguments. */
function cases(rule: (...args: never[]) => unknown, rows: [expected: unknown, ...args: unknown[]][]): void {
  test.each(rows)(`${rule.name}: %j`, (expected, ...args) => expect(rule(...(args as never[]))).toEqual(expected))
}

describe('texts', () => {
  const long = 'a'.repeat(61)
  cases(texts.truncateUrl, [
    ['', undefined, 60],
    [long.slice(1), long.slice(1), 60],
    [`${'a'.repeat(57)}...`, long, 60],
  ])
  cases(texts.getSettingValue, [
    ['', null],
    ['1234567890123', '1234567890123'],
    ['1234567890123...', '12345678901234'],
  ])
  cases(texts.formatApiUri, [
    ['', undefined],
    ['/shop/orders', '/3/api/shop/orders?page=2'],
    ['/shop/items', '/7/api/shop/items'],
    ['/api/shop/items', '/api/shop/items?page=2'],
    ['/7/api', '/7/api'],
  ])
  cases(texts.typingKeyReplacer, [
    ['cache:{user}:{id}', 'cache:{User:String}:{id}'],
    ['orders:{id}:items', 'Orders:{Id:Number}:Items'],
    ['{plain}:{a}', '{plain}:{A:b:c}'],
  ])
  cases(texts.translateDeployType, [
    ['Component Removal', 'remove-component'],
    ['constructor', 'constructor'],
  ])
  cases(texts.joinArray, [
    ['a, b', { info: { fields: ['a', 'b'] } }, 'info.fields'],
    ['a|b', { tags: ['a', 'b'] }, 'tags', '|'],
    ['one', { tags: 'one' }, 'tags'],
    ['', { tags: [] }, 'tags'],
    ['', {}, 'info.fields'],
  ])
  cases(texts.getMatchedEndpoint, [
    ['/Orders', { info: { events: ['/items', '/Orders', '/orders/2'] } }, ' order '],
    [undefined, { info: { events: ['/items'] } }, ''],
    [undefined, {}, 'order'],
  ])
})

describe('times', () => {
  cases(times.uptimeOf, [
    ['-', undefined],
    ['-', 0],
    ['-5s', 1_000_005, 1_000_000.9],
    ['59s', 999_941, 1_000_000.9],
    ['1m', 999_940, 1_000_000.9],
    ['59m', 996_401, 1_000_000.9],
    ['1h', 996_400, 1_000_000.9],
    ['1h 1m', 996_340, 1_000_000.9],
    ['1d', 913_600, 1_000_000.9],
    ['1d 1h', 910_000, 1_000_000.9],
  ])
  cases(times.getApiDuration, [
    ['1.234s', 1234, 5],
    ['1000ms', 1000, 0],
    ['1.2ms', 0, 1234],
    ['999µs', undefined, 999],
    ['', 0, 0],
  ])
  cases(times.getRunningTime, [
    ['-', undefined],
    ['-', -1],
    ['999ms', 999],
    ['~2s', 1500],
    ['~2m', 90_000],
    ['~2h', 5_400_000],
  ])
  cases(times.getRevisionsExecutionDate, [
    [Format.dateTime(1709630851), { executed: 1709630851000, _meta: { created: 5 } }],
    [Format.dateTime(1709630851), { _meta: { created: 1709630851 } }],
    ['-', {}],
  ])

  const activity = (first: number, last: number, total?: number) => {
    return { first_activity_at: first, last_activity_at: last, total_duration_seconds: total }
  }
  cases(times.convertUserActivityDate, [
    ['2024-03-05 10:00 - 11:45', activity(at(2024, 2, 5, 10, 7), at(2024, 2, 5, 11, 52))],
    ['2024-03-04 23:45 - 2024-03-05 00:15', activity(at(2024, 2, 4, 23, 50), at(2024, 2, 5, 0, 20))],
    ['', { first_activity_at: 1 }],
  ])
  cases(times.convertUserActivitySecondsToReadableFormat, [
    ['~ 2 hours', activity(NOW - 9 * 3600, NOW - 3600, 2 * 3600)],
    ['~ 8 hours', activity(NOW - 9 * 3600, NOW - 3600)],
    ['~ 9 hours', activity(NOW - 9 * 3600, NOW + 60, 2 * 3600)],
    ['', {}],
  ])
})

describe('users', () => {
  // The codes of these characters sum up to 258, 259 and 425.
  cases(users.maskEmail, [
    ['a****@a', 'a@a'],
    ['a*****@b', 'a@b'],
    ['a*********@b', 'a@f@b'],
    ['Anouk', 'Anouk'],
    ['', undefined],
  ])
  cases(users.userDisplayName, [
    ['Anouk Visser', { firstname: 'Anouk', lastname: 'Visser', name: 'x' }],
    ['anouk', { firstname: 'Anouk', username: 'anouk' }],
    ['', {}],
  ])
  cases(users.userBadgeStyle, [
    [{ color: '#3b82f6', background: '#3b82f622', border: '1px solid #3b82f633' }, { permissions_group: 'admin' }],
    [{ color: '#6b7280', background: '#6b728022', border: '1px solid #6b728033' }, {}],
  ])
  cases(users.blueprintContribution, [
    [
      ['Kofi 60%', 'Anouk 40%', 'Ines 0%'],
      {
        user_contribution: [
          { firstname: 'Ines' },
          { firstname: 'Anouk', percentage: 39.6 },
          { percentage: 90 },
          { firstname: 'Kofi', percentage: 60.4 },
        ],
      },
    ],
    [[], {}],
  ])
})

test('a language has its own name and the flag of a country; an unknown one shows its code', () => {
  expect([getLanguageName('EN'), getCountryCodeFromLanguage('EN')]).toEqual(['English', 'gb'])
  expect([getLanguageName('sv'), getCountryCodeFromLanguage('sv')]).toEqual(['SV', undefined])
})

test('a request is shown by the first flag that is set', () => {
  const phone = { is_mobile: true, is_desktop: true, device_os: 'iOS' }
  expect(getApiDeviceTitle(phone)).toBe('Mobile: iOS')
  expect(getApiDeviceIcon(phone).color).toBe('var(--ok)')
  expect(getApiDeviceTitle({ is_bot: false })).toBe('Server/Other')
})

test('a value in an address stays one segment or one query value', () => {
  const key = 'a/../b?c=d#e %'
  const url = new URL(address`/${'localhost:8000'}/redis/keys/${key}?a=${key}&b=1`, 'http://studio.example')
  expect(url.pathname.split('/').map(decodeURIComponent)).toEqual(['', 'localhost:8000', 'redis', 'keys', key])
  expect([...url.searchParams]).toEqual([
    ['a', key],
    ['b', '1'],
  ])
})
