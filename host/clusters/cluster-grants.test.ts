import { expect, test } from 'vitest'
import { grantFor } from './cluster-grants'

test("a page is granted its own cluster's answers and sockets", () => {
  const grant = grantFor('kelm-studio://app/LocalHost/home?x=1')
  expect(grant).toMatchObject({
    host: 'localhost',
    addIfMissing: { 'Access-Control-Allow-Origin': 'kelm-studio://app' },
  })
  const origins = Object.fromEntries(grant!.sockets.map(({ url, origin }) => [url, origin]))
  expect(origins).toMatchObject({
    'ws://localhost:8000/ws': 'http://localhost:8000',
    'wss://localhost/kelm-ws': 'https://localhost',
  })
})

test.each([
  'kelm-studio://app/',
  'kelm-studio://app.evil.example/localhost/home',
  'https://localhost/localhost/login',
  'http://localhost:5173/localhost/home',
  'data:text/html,x',
])('%s is granted nothing', (address) => expect(grantFor(address)).toBeNull())
