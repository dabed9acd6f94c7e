import { expect, test } from 'vitest'
import {
  isCidrRange,
  isClusterColorInvalid,
  clusterColorPreview,
  isHostName,
  isIPv4Address,
  isIPv6Address,
  isOriginatorInvalid,
  normalizeSettingList,
  outboundAllowlistEntries,
  outboundAllowlistInvalidCount,
  rateLimitAllowlistEntries,
  rateLimitAllowlistInvalidCount,
} from './rules'

test.each([
  [
    isIPv4Address,
    '0.0.0.0 255.255.255.255 10.20.30.40',
    '256.1.1.1 01.2.3.4 1.2.3 1.2.3.4.5 0x1.2.3.4 1.2.3. +1.2.3.4',
  ],
  [
    isIPv6Address,
    ':: ::1 1:: 1:2:3:4:5:6:7:8 1:2:3:4:5:6:7:: ::2:3:4:5:6:7:8 1::8 ABCD::00ef ' +
      '::ffff:192.0.2.1 64:ff9b::192.0.2.33 1:2:3:4:5:6:192.0.2.1 ::2:3:4:5:6:192.0.2.1',
    '1:2:3:4:5:6:7:8:: ::1:2:3:4:5:6:7:8 1:2:3:4:5:6:7 1:2:3:4:5:6:7:8:9 1:2:3:4:5:192.0.2.1 ' +
      '1:2:3:4:5:6::192.0.2.1 1:2:3:4:5:6:7:192.0.2.1 192.0.2.1:: 1:192.0.2.1::2 ::192.0.2.256 fe80::1%eth0 ' +
      '1::2::3 ::: 1:::2 abcde::1 :1:2:3:4:5:6:7 1:2:3:4:5:6:7: : 1 [::1] 192.0.2.1',
  ],
  [
    isCidrRange,
    '10.0.0.0/8 10.0.0.1/8 0.0.0.0/0 2001:db8::/32 ::/128 10.0.0.0/008',
    '10.0.0.0/33 2001:db8::/129 10.0.0.0/ 10.0.0.0/8/8 /8 10.0.0.0 10.0.0.0/-1 10.0.0.0/8a shop.example/8',
  ],
  [isHostName, 'localhost a-b.c0 10.0.0.1 A.b', '-a.b a-.b a..b a.b. a_b.c .a a.b:80 é.example'],
])('%o tells right from wrong', (isRight, right, wrong) => {
  const judged = (texts: string) => texts.split(' ').map((text) => [text, isRight(text)])
  expect(judged(right)).toEqual(right.split(' ').map((text) => [text, true]))
  expect(judged(wrong)).toEqual(wrong.split(' ').map((text) => [text, false]))
  expect(isRight('')).toBe(false)
})

test('a list is stored in one form, however it was typed', () => {
  expect(normalizeSettingList(' 1.2.3.4\n10.0.0.0/8 ;;1.2.3.4,\t b B ')).toBe('1.2.3.4,10.0.0.0/8,b,B')
  expect([normalizeSettingList(undefined), normalizeSettingList(' ,\n')]).toEqual(['', ''])
})

test.each([
  ['https://user.example/path?x=1', 'user.example', 'host', true, /exact name/],
  ['printer.example', 'printer.example', 'host', true, /exact name/],
  ['https://a.example:8443/x', 'a.example:8443', 'host', false, /server ignores/],
  ['*.shop.example', '*.shop.example', 'wildcard', true, /subdomain of shop\.example \(not/],
  ['*.', '*.', 'wildcard', false, /subdomain of/],
  ['*.*.example', '*.*.example', 'wildcard', false, /subdomain of/],
  ['10.0.0.0/8', '10.0.0.0/8', 'range', true, /Every address/],
  ['10.0.0.0/40', '10.0.0.0/40', 'range', false, /Not a valid CIDR/],
  ['::1', '::1', 'address', true, /exact address/],
])('the outbound allowlist reads %s', (text, value, kind, valid, hint) => {
  expect(outboundAllowlistEntries(text)).toEqual([{ value, kind, valid, hint: expect.stringMatching(hint) }])
})

test.each([
  ['10.0.0.0/8', 'range', true],
  ['shop.example/8', 'invalid range', false],
  ['10.0.0.1', 'address', true],
  ['a1.shop.example', 'hostname', false],
  ['10.0.0.300', 'unreadable', false],
])('the rate limit allowlist reads %s', (value, kind, valid) => {
  expect(rateLimitAllowlistEntries(value)).toEqual([{ value, kind, valid }])
})

test('only the allowlist for outbound requests counts repeats', () => {
  expect([outboundAllowlistInvalidCount('a_b a_b ok'), rateLimitAllowlistInvalidCount('shop shop 1.1.1.1')]).toEqual([
    2, 1,
  ])
  expect([outboundAllowlistEntries(undefined), rateLimitAllowlistInvalidCount(undefined)]).toEqual([[], 0])
})

test.each([
  ['#22C55E', false, '#22C55E'],
  [' #22c55e ', false, '#22c55e'],
  ['', false, '#3b82f6'],
  [undefined, false, '#3b82f6'],
  ['22c55e', true, '#3b82f6'],
  ['#22c55', true, '#3b82f6'],
  ['#22c55g', true, '#3b82f6'],
])('the colour %j', (color, isInvalid, preview) => {
  expect([isClusterColorInvalid(color), clusterColorPreview(color)]).toEqual([isInvalid, preview])
})

test('the name of an SMS sender is letters and digits', () => {
  expect(['', undefined, 'YourApp1', 'Your App', 'Your-App', 'Zoë'].map(isOriginatorInvalid)).toEqual([
    false,
    false,
    false,
    true,
    true,
    true,
  ])
})
