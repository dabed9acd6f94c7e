import { expect, test } from 'vitest'
import { clusterOriginFor } from './cluster-origin'

// A session token travels in the clear to every host that counts as local.
test.each([
  ['http://%s:8000', 'localhost LOCALHOST local.lab a.localhost a.local a.test 127.0.0.1 10.1.2.3 10.999.999.999'],
  ['http://%s:8000', '192.168.0.10 172.16.0.1 172.31.255.255'],
  ['https://%s', 'local-x.example localhost.example mylocal test 172.15.0.1 172.32.0.1 169.254.1.1 10.1.2.3.example'],
  ['https://%s', 'a A.example a--b.example 010.1.2.3 1010.1.2.3 1.10.1.2.3'],
])('%s: %s', (origin, hosts) => {
  for (const host of hosts.split(' ')) expect(clusterOriginFor(` ${host}\n`)).toBe(origin.replace('%s', host))
})

test('a text that is more than a host name never reaches an address', () => {
  const texts = ['', ' ', 'a:80', 'https://a', 'a/b', 'a\\b', 'a_b', '.a', 'a.', '-a', 'a-', '::1', 'u@a', 'a b', '..']
  for (const text of [...texts, 7]) {
    expect(clusterOriginFor(text)).toBeNull()
  }
})
