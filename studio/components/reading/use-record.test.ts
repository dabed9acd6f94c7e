// @vitest-environment happy-dom
import { eventhub } from '#core/events/eventhub'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createApp, nextTick, ref, type App } from 'vue'
import { useRecord, type RecordReading } from './use-record'

let app: App
let record: RecordReading<string>
const path = ref('')
const read = vi.fn<(path: string) => Promise<string>>()

/** An answer that comes when the test calls `give`. */
function late<Answer>() {
  let give: (answer: Answer) => void = () => {}
  const answer = new Promise<Answer>((resolve) => (give = resolve))
  return { answer, give }
}
const settle = () => new Promise((resolve) => setTimeout(resolve))
async function goTo(next: string): Promise<void> {
  path.value = next
  await nextTick()
}

beforeEach(async () => {
  path.value = 'a'
  read.mockReset().mockImplementation(async (from) => `record ${from}`)
  app = createApp({
    setup() {
      record = useRecord({ path: () => path.value, read })
      return () => null
    },
  })
  app.mount(document.createElement('div'))
  await settle()
})
afterEach(() => app.unmount())

test('the page shows the record that it went to last, whatever comes when', async () => {
  expect(record.value).toBe('record a')
  const slow = late<string>()
  read.mockReturnValueOnce(slow.answer)
  await goTo('slow')
  expect(record.value).toBeNull()
  await goTo('b')
  slow.give('record slow')
  await settle()
  expect([record.value, record.isLoading]).toEqual(['record b', false])

  const change = late<string>()
  const changed = record.run('rename', () => change.answer)
  await goTo('c')
  change.give('record b, renamed')
  expect([await changed, record.value, record.progress('rename')]).toEqual([false, 'record c', {}])
  await goTo('')
  expect([record.value, read.mock.lastCall]).toEqual([null, ['c']])
})

test('after a lost connection it is read again, whether it was there or not', async () => {
  eventhub.emit('site:online')
  eventhub.emit('site:online')
  expect(read).toHaveBeenCalledTimes(2)
  await settle()
  read.mockRejectedValueOnce(new Error('INTERNAL_ERROR'))
  await record.load()
  expect([record.value, record.error]).toEqual(['record a', new Error('INTERNAL_ERROR')])
  eventhub.emit('site:online')
  await settle()
  expect([record.error, read.mock.calls.length]).toEqual([null, 4])
})

test('a thing is done once at a time; what it answers is newer than a read on its way', async () => {
  const [old, change] = [late<string>(), late<string>()]
  read.mockReturnValueOnce(old.answer)
  void record.load()
  const first = record.run('rename', () => change.answer)
  expect([await record.run('rename', async () => 'twice'), record.progress('rename')]).toEqual([
    false,
    { isRunning: true },
  ])
  change.give('renamed')
  expect(await first).toBe(true)
  old.give('record a')
  await settle()
  expect([record.value, record.progress('rename')]).toEqual(['renamed', { isDone: true }])
})

test('after a refusal the record is read again; it stands until the next attempt, or until the record changes', async () => {
  read.mockResolvedValueOnce('as a colleague left it')
  await record.run('rename', () => Promise.reject(new Error('DOCUMENT_NOT_FOUND')))
  await settle()
  expect(record.progress('rename').refusal).toMatchObject({ sentence: 'This record no longer exists.' })
  expect(record.value).toBe('as a colleague left it')
  read.mockResolvedValueOnce('as a colleague left it')
  await record.load()
  expect(record.progress('rename').refusal).toBeDefined()
  await record.load()
  expect([record.value, record.progress('rename')]).toEqual(['record a', {}])

  read.mockResolvedValueOnce('as a colleague left it')
  await record.run('rename', () => Promise.reject(new Error('DOCUMENT_NOT_FOUND')))
  await settle()
  await record.run('rename', async () => {})
  expect([record.value, record.progress('rename')]).toEqual(['as a colleague left it', { isDone: true }])
})
