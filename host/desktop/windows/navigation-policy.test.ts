import { expect, test } from 'vitest'
import { openerOf, parseSignInStart, resolveNavigation } from './navigation-policy'
import { isAppSchemeUrl } from '../../lib/request-host'

test.each([
  ['https://A.example/login?redirect=studio&studio=login', 'a.example'],
  ['http://localhost:8000/login/?redirect=studio-localhost&studio=localhost-login', 'localhost'],
  ['https://a.example/login', null],
  ['https://a.example/login/more?redirect=studio', null],
  ['https://a.example/login?redirect=elsewhere&studio=no', null],
  ['kelm-studio://app/login?redirect=studio', null],
])('%s starts a sign-in to %s', (address, host) => {
  expect(parseSignInStart(address)).toBe(host)
})

const nowhere = { action: 'external', url: null }

test.each([
  ['the studio', 'kelm-studio://app/a.example/home', nowhere],
  ['a token for another cluster, in the studio', 'kelm-studio://app/b.example/access_token/x', nowhere],
  ["the cluster's own pages while signing in", 'http://a.example:8000/other', { action: 'allow' }],
  [
    'the token coming back, on whatever origin',
    'https://studio.example/A.example/access_token/1-a%2Fb?x=1',
    { action: 'sign-in-return', host: 'a.example', route: '/a.example/access_token/1-a%2Fb' },
  ],
  ['a token for another cluster', 'https://studio.example/b.example/access_token/x', nowhere],
  ['a token that cannot be decoded', 'https://studio.example/a.example/access_token/%E0%A4', nowhere],
  ['no address', 'nonsense', nowhere],
  ['any other site', 'https://docs.example/page', { action: 'external', url: 'https://docs.example/page' }],
])('a login page leads to %s', (_, address, decision) => {
  const from = 'https://a.example/login'
  expect(resolveNavigation(address, { from, signInHost: 'a.example', isStudioUrl: isAppSchemeUrl })).toEqual(decision)
})

test.each([
  ['b.example/home', { action: 'allow' }],
  ['b.example/access_token/x', nowhere],
  ['b.example/home?access_token=x', nowhere],
])('the studio leads to %s in the studio: %j', (route, decision) => {
  const from = 'kelm-studio://app/'
  const address = `kelm-studio://app/${route}`
  expect(resolveNavigation(address, { from, signInHost: 'b.example', isStudioUrl: isAppSchemeUrl })).toEqual(decision)
})

test('no token is taken while the window signs in to nothing', () => {
  const address = 'https://studio.example/a.example/access_token/x'
  expect(resolveNavigation(address, { from: address, signInHost: null, isStudioUrl: isAppSchemeUrl })).toEqual(nowhere)
})

test.each([
  ['https://a.example/', 'browser'],
  ['mailto:someone@a.example', 'browser'],
  ['kelm://a.example/home', 'deep-link'],
  ['file:///etc/passwd', null],
  ['ms-settings:privacy', null],
  ['javascript:alert(1)', null],
])('%s is opened by %s', (address, opener) => {
  expect(openerOf(address)).toBe(opener)
})
