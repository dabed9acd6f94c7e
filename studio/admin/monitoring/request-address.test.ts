import { expect, it } from 'vitest'
import { logAddress, publicAddress, requestPath } from './request-address'

it.each([
  ['/4711/api/users/list?limit=5', '/users/list', '/api/users/list?limit=5'],
  ['/1/frontend/shop', '/shop', '/shop'],
  ['/1/static/img/logo.svg', '/img/logo.svg', '/1/static/img/logo.svg'],
  ['/api/users/list?limit=5', '/api/users/list', '/api/users/list?limit=5'],
  ['/health?next=/1/api/x', '/health', '/health?next=/1/api/x'],
  ['/4711/users', '/4711/users', '/4711/users'],
  ['/4711/api/a', '/a', '/api/a'],
  ['//a/b/c', '/b/c', '//a/b/c'],
  ['@evil.example/login', '@evil.example/login', '/@evil.example/login'],
])('%s is shown as %s and copied as %s', (uri, shown, copied) => {
  expect([requestPath(uri), publicAddress('shop.example', uri)]).toEqual([shown, `https://shop.example${copied}`])
})

it('names a request without an address', () => {
  expect([requestPath(undefined), requestPath('?a=1')]).toEqual(['/', '/'])
})

it('filters the log by exactly the value', () => {
  const link = new URL(logAddress('localhost:8000', 'uri', '/a?q="x y"&b=#1'), 'https://studio.example')
  expect(link.pathname).toBe('/localhost:8000/apihistory')
  expect(link.searchParams.get('search')).toBe(String.raw`uri:"/a?q=\"x y\"&b=#1"`)
  expect(link.searchParams.get('period')).toBe('all')
  expect(logAddress('h', 'ip', 'half \uD800')).toContain('half%20%EF%BF%BD')
})
