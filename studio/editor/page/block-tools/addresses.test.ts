import { ClusterRest } from '#core/cluster/cluster-rest'
import { beforeEach, expect, test, vi } from 'vitest'
import type { WireEntry } from '../../model/records'
import { block, wire } from '../../ground/test-blocks'
import { endpointAddress, pageAddress, stagingAddress } from './addresses'
import { grantAddress } from './grant-access'

beforeEach(() => {
  ClusterRest.customHost = 'httpshop.example'
  vi.stubGlobal('localStorage', { getItem: () => null, setItem() {} })
})

const home = 'https://httpshop.example/'
test.each([
  ['/', home],
  ['orders?', `${home}orders`],
  ['/shop/:id', `${home}shop/:id`],
  ['', `${home}no-uris/page`],
  ['*.shop.example/start', 'https://kelm.shop.example/start'],
  ['terms.html', `${home}terms.html`],
])('the page at %j is seen at %s', (event, address) => {
  expect(pageAddress(block('page', { event }))).toBe(`${address}?development`)
})

test('a page in staging', () => {
  const page = block('page', { event: 'portal/:number' })
  expect(stagingAddress(page)).toBe(`${home}portal/:number?staging`)
  ClusterRest.customHost = 'localhost'
  expect(stagingAddress(page)).toBe('http://localhost:8000/1/frontend/portal/:number?staging')
})

test('an endpoint takes path and version from its wires', () => {
  const sources = [block('path', { value: '//orders//{id}/' }), block('two', { value: 'v2' })]
  const records = new Map(sources.map((source) => [source._meta.guid, source]))
  const of = (...in_pins: WireEntry[]) => endpointAddress(block('a', { event: '/stock/', in_pins }), records)
  expect(of()).toBe(`${home}api/v1/stock?development`)
  expect(endpointAddress(block('a', { event: 'stock', version: 'v3' }), records)).toContain('api/v3/stock')
  const wires = [wire('path', 'value', 'uri'), wire('two', 'value', 'version')]
  expect(of(...wires)).toBe(`${home}api/v2/orders/{id}?development`)
  expect(endpointAddress(block('a'), records)).toBeNull()
})

test('a provider is told who asks, and leads back to the block', () => {
  const asking = block('guid>>>', { type: 'carrier' })
  const of = (endpoint: string, client: object) =>
    new URL(grantAddress(asking, endpoint, { client_id: 'kelm', appid: 'app', ...client }))
  const bare = of('https://login.example/go?a=1', {})
  expect(bare.search).toMatch(/^\?a=1&clientid=kelm&client_id=kelm&appid=app&deviceid=/)
  expect(atob(bare.searchParams.get('state')!)).toMatch(/^httpshop\.example\|carrier\|guid>>>\|.{16,}$/)
  expect([bare.searchParams.get('response_type'), bare.searchParams.has('scope')]).toEqual(['code', false])
  const client = { response_type: 'token', scope: 'a b', redirect_uri: 'https://back.example/?x' }
  const full = of('https://login.example/go', client)
  expect([...full.searchParams].slice(-3)).toEqual([
    ['response_type', 'token'],
    ['redirect_uri', 'https://back.example/?x'],
    ['scope', 'a b'],
  ])
})
