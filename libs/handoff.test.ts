import { expect, test } from 'vitest'
import { HANDOFF_URL_PREFIX, decodeHandoffPayload, encodeHandoff } from './handoff'

const session = (host: unknown, more: object = {}) => ({ host, username: 'ann', token: '1-t', ...more })
const payloadOf = (document: unknown): string => Buffer.from(JSON.stringify(document)).toString('base64url')
const decode = (...sessions: unknown[]) => decodeHandoffPayload(payloadOf({ v: 1, sessions }))
const carried = (sessions: unknown) => {
  const link = encodeHandoff(sessions)
  return link && decodeHandoffPayload(new URL(link).searchParams.get('payload'))?.sessions
}

test('what is encoded comes back, in order, as one address parameter', () => {
  const sessions = [session('b.example', { username: 'Zoë 🏭', token: 'a/+?ÿ' }), session('a')]
  expect(encodeHandoff(sessions)).toMatch(/^kelm:\/\/auth\/import\?payload=[\w-]+$/)
  expect(carried(sessions)).toEqual(sessions)
})

test('the encoder leaves out what it can not use, and keeps the first of two spellings', () => {
  const long = 'x'.repeat(300)
  expect(
    carried([
      session('Lab', { token: 'newest', username: long }),
      session('lab', { token: 'older' }),
      ...['a/b', 'a:1', 'a_b', 'a b', '', '__proto__', 7].map((host) => session(host)),
      session('long', { token: 'x'.repeat(4097) }),
      session('none', { token: '' }),
      session('odd', { username: { toString: 1 } }),
      null,
    ]),
  ).toEqual([
    { host: 'lab', username: long.slice(0, 256), token: 'newest' },
    { host: 'odd', username: '', token: '1-t' },
  ])
  expect(carried(Array.from({ length: 25 }, (_, i) => session(`c${i}`)))).toHaveLength(20)
  expect([encodeHandoff([]), encodeHandoff([session('a/b')]), encodeHandoff('a')]).toEqual([null, null, null])
})

test('one fault refuses the whole payload', () => {
  expect(decode(session('Lab', { username: undefined }))).toEqual({
    sessions: [{ host: 'lab', username: '', token: '1-t' }],
  })
  expect(decode(session('a'), session('b', { token: 'x'.repeat(4097) }))).toBeNull()
  expect(decode(session('a'), session('A'))).toBeNull()
  expect(decode()).toBeNull()
  expect(decode(...Array.from({ length: 21 }, (_, i) => session(`c${i}`)))).toBeNull()
  const good = payloadOf({ v: 1, sessions: [session('a')] })
  expect(decodeHandoffPayload(good)).not.toBeNull()
  for (const bad of [
    payloadOf({ v: 2, sessions: [session('a')] }),
    payloadOf({ v: 1, sessions: {} }),
    payloadOf(null),
    'not base64',
    Buffer.from([0xff, 0xfe]).toString('base64url'),
    good.padEnd(256 * 1024 + 1, '='),
    HANDOFF_URL_PREFIX + good,
    '',
    null,
  ]) {
    expect(decodeHandoffPayload(bad)).toBeNull()
  }
})
