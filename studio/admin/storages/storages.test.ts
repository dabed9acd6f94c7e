// @vitest-environment happy-dom
import { NoAnswerError } from '#core/cluster/cluster-rest'
import { questions } from '#core/dialogs/question'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createApp, ref, type App } from 'vue'
import { byteSize, cacheHitRate, groupedNumber } from './figures'
import { PROTECTED_READ, useStoragePage, type StoragePage } from './storage-page'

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
const flips = () => request.mock.calls.filter(([, path]) => path.endsWith('toggle')).length

let app: App | undefined
let page: StoragePage
const guid = ref('g1')

beforeEach(() => {
  request.mockClear()
  guid.value = 'g1'
  answers = {
    'GET g1': () => storage(),
    'GET g1/redis': () => ({ storage: { count: 5 } }),
    'POST blueprints/search': () => [{ title: 'Order intake' }],
  }
})
afterEach(() => app?.unmount())

async function open(): Promise<void> {
  app = createApp({
    setup() {
      page = useStoragePage({ guid: () => guid.value, request })
      return () => null
    },
  })
  app.mount(document.createElement('div'))
  await settle()
}

test('a storage without options has every flag off and the usual expiry', async () => {
  await open()
  expect(page.storage.value!.options).toEqual({ revisions_expiry_time: '8 years' })
  expect([page.statistics.value, page.revisionCount.value, page.blueprints.value!.length]).toEqual([
    { count: 5 },
    null,
    1,
  ])
  expect(request).not.toHaveBeenCalledWith('POST', '_system/storages/g1/revisions')
})

test('what could not be read is not shown as nothing', async () => {
  answers['POST blueprints/search'] = refuse(new Error('INTERNAL_ERROR'))
  delete answers['GET g1/redis']
  await open()
  expect([page.blueprints.value, page.blueprints.error, page.statistics.value]).toEqual([
    null,
    new Error('INTERNAL_ERROR'),
    null,
  ])
})

test('revisions are switched to what was asked for, or left when they stand so already', async () => {
  let revisions = false
  answers['GET g1'] = () => storage({ revisions })
  answers['POST g1/revisions/toggle'] = () => (revisions = !revisions)
  answers['POST g1/revisions'] = () => ({ count: 7 })
  await open()
  await page.turnRevisions(true)
  await settle()
  expect([page.storage.value!.options.revisions, page.revisionCount.value]).toEqual([true, 7])

  revisions = false // by a colleague
  await page.turnRevisions(false)
  await settle()
  expect([flips(), revisions, page.storage.value!.options.revisions]).toEqual([1, false, false])
  expect(page.storage.progress('revisions').refusal!.sentence).toMatch(/^Revisions are already disabled/)
})

test('revisions that two people switch on at the same moment are on', async () => {
  let revisions = false
  answers['GET g1'] = () => storage({ revisions })
  answers['POST g1/revisions/toggle'] = () => (revisions = flips() > 1)
  await open()
  await page.turnRevisions(true)
  expect([revisions, page.storage.value!.options.revisions]).toEqual([true, true])
})

test('an expiry that a colleague has chosen meanwhile is replaced only when that is meant', async () => {
  let revisions_expiry_time = '6 years'
  answers['GET g1'] = () => storage({ revisions_expiry_time })
  answers['POST g1/revisions/update'] = (body) => {
    ;({ revisions_expiry_time } = body as { revisions_expiry_time: string })
    return storage({ revisions_expiry_time })
  }
  await open()
  revisions_expiry_time = '2 years'
  for (const isMeant of [false, true]) {
    const saving = page.saveExpiry('1 day')
    await settle()
    expect([revisions_expiry_time, questions.value[0]!.text]).toEqual(['2 years', expect.stringContaining('"2 years"')])
    questions.value[0]!.answer(isMeant)
    await saving
  }
  expect(page.storage.value!.options.revisions_expiry_time).toBe('1 day')
})

const NOT_ADMIN = 'The server refused the change: only a cluster admin can protect or unprotect a storage.'
const NOT_CHANGED = 'Could not change the read protection for this storage.'
test.each([
  ['accepted', () => ({}), () => storage({ protect_developer_read: true }), undefined],
  ['refused', refuse(new Error('INSUFFICIENT_PERMISSIONS')), () => storage(), NOT_ADMIN],
  ['refused with another code', refuse(new Error('STORAGE_IS_SYSTEM')), () => storage(), 'STORAGE_IS_SYSTEM'],
  ['lost', refuse(new NoAnswerError()), () => storage(), NOT_CHANGED],
  ['not re-read', () => ({}), refuse(new Error('X')), 'Changed, but the storage could not be re-read: X'],
])('read protection, %s', async (_, flipped, reread, message) => {
  await open()
  const question = page.protectedReadQuestion()!
  expect(question.confirm_text).toContain('no longer be able to read documents in "orders" from the studio;')
  answers['POST g1/protected_read/toggle'] = () => {
    answers['GET g1'] = reread
    return flipped()
  }
  await page.answerProtectedRead(question)
  const { isRunning, refusal } = page.storage.progress('protect_developer_read')
  expect([refusal?.sentence, isRunning, page.storage.value!.name]).toEqual([message, undefined, 'orders'])
})

test('a storage that is gone after a lost answer is deleted', async () => {
  await open()
  answers['DELETE g1'] = () => {
    answers['DELETE g1'] = refuse(new Error('DOCUMENT_NOT_FOUND'))
    throw new NoAnswerError()
  }
  expect([await page.remove(), page.storage.progress('remove').refusal]).toEqual([true, undefined])
})

test('only the answer to the own question about the own storage counts', async () => {
  await open()
  const question = page.protectedReadQuestion()!
  await page.answerProtectedRead({ ...question, action: PROTECTED_READ.toUpperCase() })
  guid.value = 'g2'
  answers['GET g2'] = () => storage({}, 'g2')
  await settle()
  await page.answerProtectedRead(question)
  expect([page.storage.value!._meta.guid, flips()]).toEqual(['g2', 0])
})
