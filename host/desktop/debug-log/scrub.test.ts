import { runInNewContext } from 'node:vm'
import { assert, property, string, stringMatching } from 'fast-check'
import { expect, test } from 'vitest'
import { createScrubber, hostPattern, scrubLine } from './scrub'

const HEX = '3f'.repeat(32)
const KEY = 'Ab1'.repeat(11)

test.each<[rule: string, line: string, expected: string]>([
  ['control', 'a\u0000b\r\u001b[1m\tc\nd\u007f', 'a b  [1m\tc\nd '],
  [
    'query',
    'GET https://a.example/x?name=ann&k=1#part "ws://b?c" http://d?',
    'GET https://a.example/x?[hidden]#part "ws://b?[hidden]" http://d?',
  ],
  [
    'token in a path',
    `at kelm-studio://app/a.example/access_token/${HEX}:3:7`,
    'at kelm-studio://app/a.example/access_token/[hidden]',
  ],
  [
    'token in a path',
    `/a/access_token/${HEX} /a/ACCESS%5Ftoken%2Fabc /a/access_token/1-x?y`,
    '/a/access_token/[hidden] /a/ACCESS%5Ftoken%2F[hidden] /a/access_token/[hidden]?y',
  ],
  ['token in words', `unknown token ${HEX}, token expired`, 'unknown token [hidden] token expired'],
  ['bearer', 'Bearer 1234567, Bearer 12345678, Basic dXNlcjpwYXNz', 'Bearer 1234567, Bearer [hidden], Basic [hidden]'],
  ['signed token', 'got eyJhbGciOi.eyJzdWIi.c2ln and eyJhbGciOi.x', 'got [hidden] and eyJhbGciOi.x'],
  [
    'quoted',
    `{"clientSecret": "two \\" words", 'pwd' => 'it is', "author": "ann"}`,
    `{"clientSecret": "[hidden]", 'pwd' => '[hidden]', "author": "ann"}`,
  ],
  ['quoted, cut off', 'answer {"password":"my long pass', 'answer {"password":"[hidden]'],
  [
    'quoted twice',
    String.raw`{"body":"{\"password\":\"two words\",\"a\":1}"}`,
    String.raw`{"body":"{\"password\":\"[hidden]",\"a\":1}"}`,
  ],
  [
    'header',
    'Set-Cookie: "a b"; c=d\nauthorization: Digest x y\nkept',
    'Set-Cookie: [hidden]\nauthorization: [hidden]\nkept',
  ],
  [
    'pair',
    'refresh_token=abc&x=1 X-Api-Key: k1, sessionId=[s] author=ann pin=4',
    'refresh_token=[hidden]&x=1 X-Api-Key: [hidden], sessionId=[hidden]] author=ann pin=4',
  ],
  ['pair with a scheme', 'x-authtoken: Token abc def', 'x-authtoken: [hidden] def'],
  ['list', '{"tokens": ["eyJhbGciOi.eyJzdWIi.c2ln", "b"], "n": 1}', '{"tokens": [hidden]], "n": 1}'],
  ['e-mail', 'ann.b+c@mail.example.org, x@y', '[email], x@y'],
  ['home', '/home/op/notes /home/opal "/HOME/op" file:///home/op/x', '~/notes /home/opal "~" file://~/x'],
  [
    'hosts',
    'w.x.y x.y.z X.Y. x.y:8000 x.y-2 ax.y',
    'w.x.y [another cluster] [another cluster]. [another cluster]:8000 x.y-2 ax.y',
  ],
  [
    'opaque',
    `${HEX} ${HEX}ab12 ${HEX}_x ${KEY} ${'a'.repeat(40)}`,
    `${HEX} ${HEX}ab12 [hidden] [hidden] ${'a'.repeat(40)}`,
  ],
])('%s: %j', (_, line, expected) => {
  const options = { home: '/home/op', hosts: ['x.y.z', 'x.y'] }
  expect(scrubLine(line, options)).toBe(expected)
  expect(scrubLine(expected, options), 'a second pass changes nothing').toBe(expected)
})

test('a home folder on Windows, in each of its spellings', () => {
  const line = String.raw`C:\Users\op\a file:///C:/Users/op/b "c:\\users\\op\\c" C:\Users\opal`
  expect(scrubLine(line, { home: 'C:\\Users\\op' })).toBe(String.raw`~\a file:///~/b "~\\c" C:\Users\opal`)
  expect(scrubLine('/ /a', { home: '/' })).toBe('/ /a')
})

test('a long line is cut once, with the count of what it was', () => {
  const words = 'word '.repeat(1000)
  const cut = `${words.slice(0, 600)} ... (4400 more characters)`
  expect(scrubLine(words)).toBe(cut)
  expect(scrubLine(cut, { hosts: ['word'] })).toMatch(/cluster\] {2}\.\.\. \(4400 more characters\)$/)
  expect(scrubLine(KEY.repeat(200))).toBe('[hidden]')
  expect(scrubLine(`http://a?${'x'.repeat(2370)} ${KEY}`)).toBe('http://a?[hidden] [hidden]')
  expect(scrubLine(null)).toBe('')
})

test('a host is matched as it is written, not as a pattern', () => {
  expect(['a.b', 'axb', 'A.B.', 'c.a.b'].map((text) => text.search(hostPattern('a.b')))).toEqual([0, -1, 0, -1])
})

test('a token after "access_token/" never shows, whatever stands around it', () => {
  const tokens = stringMatching(/^(?:1-)?[0-9a-f]{64}$/)
  assert(
    property(tokens, string(), string(), (token, before, after) => {
      const line = scrubLine(`${before}/access_token/${token}${after}`)
      expect(line).not.toContain(token.slice(2, 20))
    }),
  )
})

test.each([
  '\u0001',
  'http://',
  'access_token/',
  'token ',
  'Bearer ',
  '-eyJaaaaa',
  'token="',
  'token=\\"',
  'cookie ',
  'token\\',
  'token:[',
  'a',
  'a@a.',
  '/home',
  'a.a.',
  'a1',
])(
  'a megabyte of %j takes linear time',
  (piece) => {
    const scrub = createScrubber({ home: '/home/op', hosts: ['a.a.b'], lineChars: Infinity })
    const line = piece.repeat(2 ** 20 / piece.length)
    // In a context for its time limit: a pattern that looks back and forth would run for hours.
    expect(() => runInNewContext('scrub(line)', { scrub, line }, { timeout: 20_000 })).not.toThrow()
  },
  30_000,
)
