import { expect, test } from 'vitest'
import { carriesToken, hideToken } from './token-address'

test.each([
  ['/localhost/home', false],
  ['/localhost/settings/access_tokens?search=access_token', false],
  ['/localhost/access_token/1-abc', true],
  ['/localhost/ACCESS_TOKEN/1-abc', true],
  ['/localhost/access%5Ftoken/1-abc', true],
  ['/localhost/./access_\ttoken/1-abc', true],
  ['/localhost/home?x=1&access_token=1-abc', true],
  ['/localhost/home?access_token&access_token', true],
  ['/localhost/home#access_token=1-abc', true],
  ['/localhost/oauth?code=abc&state=x', true],
  ['/oauth?code=abc&state=x', true],
])('%j carries a token: %j', (route, expected) => {
  expect(carriesToken(route)).toBe(expected)
})

test('a log line keeps the address but not the token', () => {
  expect(hideToken('from kelm-studio://app/localhost/access_token/1-secret?x=1 (line 3)')).toBe(
    'from kelm-studio://app/localhost/access_token/…?x=1 (line 3)',
  )
  expect(hideToken('https://a.example/home?access_token=1-secret&x=1')).toBe(
    'https://a.example/home?access_token=…&x=1',
  )
  expect(hideToken('/a.example/oauth?code=secret&state=secret')).toBe('/a.example/oauth?…')
})
