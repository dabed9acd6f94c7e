import { IDBFactory, IDBObjectStore } from 'fake-indexeddb'
import 'fake-indexeddb/auto'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { getCachedFlow, putCachedFlow, putCachedFlowInPieces, touchCachedFlow } from './flow-cache'

const flow = (title: string) => ({ guid: 'bp', title, category: 'page', updated: 1, actions: [{ type: 'state_page' }] })

beforeEach(() => void vi.stubGlobal('indexedDB', new IDBFactory()))
afterEach(() => void vi.unstubAllGlobals())

test('a copy counts as kept once it is committed; until then the older one stands', async () => {
  expect(await putCachedFlow('Shop.example', flow('older'))).toBe(true)
  const { put } = IDBObjectStore.prototype
  // The write is taken and then aborted, as when the disk turns out to be full.
  vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementationOnce(function (this: IDBObjectStore, ...record) {
    const request = put.apply(this, record)
    request.addEventListener('success', () => this.transaction.abort())
    return request
  })
  expect(await putCachedFlow('shop.example', flow('newer'))).toBe(false)
  expect((await getCachedFlow('shop.example', 'bp'))?.title).toBe('older')
})

test.each(['', '..', 'shop/example', 'shop-'])('the host %j has no copies, and no database', async (host) => {
  expect([await putCachedFlow(host, flow('any')), await getCachedFlow(host, 'bp')]).toEqual([false, null])
  expect(await indexedDB.databases()).toEqual([])
})

test('without a guid there is nothing to keep or to note', async () => {
  const answers = [putCachedFlow('shop.example', { ...flow('any'), guid: '' }), touchCachedFlow('shop.example', '')]
  expect(await Promise.all(answers)).toEqual([false, false])
})

test('in the desktop application a copy leaves in small pieces, and the rest stays when a newer one waits', async () => {
  const pieces: string[] = []
  const cachePutPiece = async (_host: string, _guid: string, index: number, text: string, isLast: boolean) => {
    expect(index).toBe(pieces.length)
    pieces.push(text)
    return !isLast || pieces.join('').length
  }
  vi.stubGlobal('kelmDesktop', { cachePutPiece })
  const actions = [{ text: '🙂"'.repeat(60_000) }, ...Array.from({ length: 2000 }, (_, id) => ({ id, type: 'log' }))]
  const record = { ...flow('Orders'), actions }
  await putCachedFlowInPieces('shop.example', record, async () => true)
  expect(JSON.parse(pieces.join(''))).toEqual(record)
  expect(Math.max(...pieces.map((piece) => piece.length))).toBeLessThan(40_000)

  pieces.length = 0
  expect(await putCachedFlowInPieces('shop.example', record, async () => pieces.length < 2)).toBe(false)
  expect(pieces).toHaveLength(2)
})
