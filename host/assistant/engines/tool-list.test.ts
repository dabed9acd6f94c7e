import * as fc from 'fast-check'
import { generateKeyPairSync, sign } from 'node:crypto'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { createToolFeed } from './tool-feed'
import { BUNDLED, listInForce, parseList, partFor } from './tool-list'

const entry = (min: string, refused: unknown[] = []) => ({ min, refused, checked: [] })
const listOf = (issued: string, engines: object) => JSON.stringify({ issued, engines })
const read = (issued: string, engines: object) => parseList(listOf(issued, engines))!

it('reads names and versions of their form, each once', () => {
  const features = [...Array(600).keys()].map((at) => `f${at}`)
  const codex = { min: '0.155.1', refused: ['0.158.0', 'latest', 7, '0.158.0'], features, items: ['a b', 'a'] }
  expect(read('2027-01-01T00:00:00Z', { codex, other: null }).engines).toEqual({
    codex: {
      min: '0.155.1',
      refused: ['0.158.0'],
      checked: [],
      features: features.slice(0, 500),
      items: ['a'],
      requests: [],
    },
  })
})

it.each([
  listOf('2027-01-01', {}),
  listOf('2027-13-01T00:00:00Z', {}),
  listOf('2027-01-01T00:00:00Z', []),
  listOf('2027-01-01T00:00:00Z', { claude: null, codex: entry('0.155.1') }),
  listOf('2027-01-01T00:00:00Z', { codex: entry('0.160') }),
  'x',
])('is no list: %s', (text) => expect(parseList(text)).toBeNull())

it('reads anything without a fault', () => {
  fc.assert(fc.property(fc.json(), (json) => void parseList(`{"issued":"2027-01-01T00:00:00Z","engines":${json}}`)))
  fc.assert(fc.property(fc.jsonValue(), (value) => void parseList(listOf('2027-01-01T00:00:00Z', { codex: value }))))
})

it('goes by the newest list, and by the strictest of them for versions', () => {
  const kept = read('2027-01-01T00:00:00Z', { claude: entry('2.2.0', ['2.10.0']), codex: entry('0.150.0') })
  const fetched = read('2027-01-02T00:00:00Z', { claude: entry('2.1.0', ['2.9.0']) })
  const inForce = listInForce([BUNDLED, kept, fetched])
  expect(inForce).toEqual({ issued: fetched.issued, engines: { claude: entry('2.2.0', ['2.9.0', '2.10.0']) } })
  expect(partFor(inForce, 'claude', { min: '2.3.0' })!.min).toBe('2.3.0')
  expect(partFor(inForce, 'codex', { min: '0.155.1' })).toBeNull()
})

describe('the feed', () => {
  const { publicKey, privateKey } = generateKeyPairSync('ed25519')
  const pem = publicKey.export({ type: 'spki', format: 'pem' }).toString()
  const day = (at: number) => new Date(Date.now() + at * 86_400_000).toISOString()
  let folder: string
  let served: Record<string, string>
  beforeEach(() => void (folder = mkdtempSync(join(tmpdir(), 'kelm-tools-'))))
  afterEach(() => rmSync(folder, { recursive: true }))

  const serve = (list: string, signed = list) =>
    (served = {
      'engine-tools.json': list,
      'engine-tools.json.sig': `${sign(null, Buffer.from(signed), privateKey).toString('base64')}\n`,
    })
  const fetch = vi.fn(async (url: string) => new Response(served[url.slice('feed/'.length)]))
  const warn = vi.fn()
  const start = (key: string | null = pem) =>
    createToolFeed({
      fetch: fetch as never,
      baseUrl: 'feed/',
      keptAt: join(folder, 'kept.json'),
      floorFor: (id) => (id === 'claude' ? { min: '2.1.261' } : null),
      log: { info() {}, warn, error() {} },
      publicKey: key,
    })
  const minimum = (feed: ReturnType<typeof start>) => feed.slice('claude')?.min

  it('takes a newer list, and keeps it for the next start unless somebody changes it', async () => {
    const list = listOf(day(-1), { claude: entry('2.5.0') })
    serve(list)
    const feed = start()
    expect([minimum(feed), await feed.refresh(), minimum(feed)]).toEqual(['2.1.261', true, '2.5.0'])
    expect(await feed.refresh()).toBe(false)
    expect(minimum(start())).toBe('2.5.0')
    expect(minimum(start(null))).toBe('2.1.261')
    const kept = join(folder, 'kept.json')
    writeFileSync(kept, readFileSync(kept, 'utf8').replace('2.5.0', '2.4.0'))
    expect(minimum(start())).toBe('2.1.261')
  })

  it.each([
    ['that somebody else signed', () => serve(listOf(day(0), {}), 'x'), 'did not verify'],
    ['from the future', () => serve(listOf(day(1.1), {})), 'dated ahead'],
    ['older than the last', () => serve(listOf(day(-2), {})), 'is older'],
    ['without an end', () => serve('x'.repeat(262_145)), null],
  ])('leaves a list %s', async (_, offer, warning) => {
    const feed = start()
    serve(listOf(day(-1), { claude: entry('2.5.0') }))
    await feed.refresh()
    warn.mockClear()
    offer()
    expect([await feed.refresh(), minimum(feed)]).toEqual([false, '2.5.0'])
    if (warning) expect(warn).toHaveBeenCalledExactlyOnceWith(expect.stringContaining(warning))
    else expect(warn).not.toHaveBeenCalled()
  })

  it('asks for nothing without a key', async () => {
    fetch.mockClear()
    expect(await start(null).refresh()).toBe(false)
    expect(fetch).not.toHaveBeenCalled()
  })
})
