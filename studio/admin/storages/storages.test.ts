import { NoAnswerError } from '#core/cluster-rest'
import { beforeEach, expect, test, vi } from 'vitest'
import { byteSize, cacheHitRate, groupedNumber } from './figures'
import { createStoragePage, PROTECTED_READ } from './storage-page'

test.each([
  [undefined, '—'],
  [0, '0 B'],
  [1023, '1023 B'],
  [1024, '1.0 KB'],
  [1536, '1.5 KB'],
  [150 * 1024, '150 KB'],
  [1024 ** 5 * 3, '3072 TB'],
])('%s bytes are %s', (bytes, text) => expect(byteSize(bytes)).toBe(text))

test('figures', () => {
  expect([cacheHitRate(3, 1), cacheHitRate(undefined, 0), groupedNumber(1_234_567)]).toEqual(['75%', '—', '1.234.567'])
})

const settle = () => new Promise((resolve) => setTimeout(resolve))
type Answer = (body?: unknown) => unknown
let answers: Record<string, Answer>
const request = vi.fn(async (method: string, path: string, { body }: { body?: unknown } = {}) => {
  const answer = answers[`${method} ${path.replace('_system/storages/', '')}`]
  if (!answer) throw new Error('ROUTE_NOT_FOUND')
  return answer(body)
})
const refuse = (error: Error) => () => {
  throw error
}
const storage = (options?: object, guid = 'g1') => ({ _meta: { guid }, name: 'orders', options })

beforeEach(() => {
  request.mockClear()
  answers = {
    'GET g1': () => storage(),
    'GET g1/redis': () => ({ storage: { count: 5 } }),
    'POST blueprints/search': () => [{ title: 'Order intake' }],
  }
})

async function open() {
  const page = createStoragePage({ request })
  await page.open('g1')
  await settle()
  return page
}

test('a storage without options has every flag off and the usual expiry', async () => {
  const page = await open()
  expect(page.storage!.options).toEqual({ revisions_expiry_time: '8 years' })
  expect([page.statistics, page.revisionCount, page.blueprints!.length]).toEqual([{ count: 5 }, null, 1])
  expect(request).not.toHaveBeenCalledWith('POST', '_system/storages/g1/revisions', expect.anything())
})

test('what could not be read is not shown as nothing', async () => {
  answers['POST blueprints/search'] = refuse(new Error('INTERNAL_ERROR'))
  delete answers['GET g1/redis']
  const page = await open()
  expect([page.blueprints, page.blueprintsError, page.statistics]).toEqual([null, 'INTERNAL_ERROR', null])
})

test('a refused change leaves the storage as it was and says so, until the next one', async () => {
  const page = await open()
  answers['POST g1/revisions/toggle'] = refuse(new Error('INSUFFICIENT_PERMISSIONS'))
  await page.toggleRevisions()
  expect([page.storage!.options.revisions, page.refusal!.code]).toEqual([undefined, 'INSUFFICIENT_PERMISSIONS'])
  answers['POST g1/revisions/toggle'] = () => storage({ revisions: true })
  await Promise.all([page.toggleRevisions(), page.toggleRevisions()])
  expect([page.storage!.options, page.refusal]).toEqual([{ revisions: true, revisions_expiry_time: '8 years' }, null])
  expect(request.mock.calls.filter(([, path]) => path.endsWith('toggle'))).toHaveLength(2)
})

const NOT_ADMIN = 'The server refused the change: only a cluster admin can protect or unprotect a storage.'
test.each([
  ['accepted', () => ({}), () => storage(), ''],
  ['refused', refuse(new Error('INSUFFICIENT_PERMISSIONS')), () => storage(), NOT_ADMIN],
  ['refused with another code', refuse(new Error('STORAGE_IS_SYSTEM')), refuse(new Error('X')), 'STORAGE_IS_SYSTEM'],
  ['lost', refuse(new NoAnswerError()), () => storage(), 'Could not change the read protection for this storage.'],
  ['not re-read', () => ({}), refuse(new Error('X')), 'Changed, but the storage could not be re-read: X'],
])('read protection, %s', async (_, toggled, reread, message) => {
  const page = await open()
  Object.assign(answers, { 'POST g1/protected_read/toggle': toggled, 'GET g1': reread })
  await page.toggleProtectedRead({ action: PROTECTED_READ })
  const { protectedReadMessage, togglingProtectedRead, storage: shown } = page
  expect([protectedReadMessage, togglingProtectedRead, shown!.name]).toEqual([message, false, 'orders'])
})

test('only the answer to the own question about the own storage counts', async () => {
  const page = await open()
  const question = page.protectedReadQuestion()!
  expect(question.confirm_text).toContain('read documents in "orders" from the studio;')
  request.mockClear()
  await page.toggleProtectedRead({ ...question, action: 'fields:remove' })
  answers['GET g2'] = () => storage({}, 'g2')
  await page.open('g2')
  await page.toggleProtectedRead(question)
  expect(request.mock.calls.some(([, path]) => path.endsWith('toggle'))).toBe(false)
})

test('an answer for the storage that was open before is dropped', async () => {
  const page = await open()
  let answer: (record: unknown) => void = () => {}
  answers['POST g1/revisions/toggle'] = () => new Promise((resolve) => (answer = resolve))
  void page.toggleRevisions()
  answers['GET g2'] = () => storage({}, 'g2')
  await page.open('g2')
  answer(storage({ revisions: true }))
  await settle()
  expect([page.storage!._meta.guid, page.isChanging]).toEqual(['g2', false])
})
