// @vitest-environment happy-dom
import type { Form } from '#components/form/use-form'
import type { Row } from '#components/format/row'
import { NoAnswerError } from '#core/cluster/cluster-rest'
import { textOf } from '#libs/values'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { createApp, type App } from 'vue'
import { useFile } from './use-file'

interface File {
  name: string
  code: string
}

const opened = { name: 'badge', value: 'as opened', _meta: { updated: 1 } }
let app: App
let form: Form<File>
let stored: Row
let isReadable: boolean
let isAnswering: boolean
/** The change that a colleague saves at the same moment. */
let beside: Row | undefined

const keep = (change: Row, updated: number) => (stored = { ...stored, ...change, _meta: { updated } })

beforeEach(async () => {
  stored = opened
  isReadable = isAnswering = true
  beside = undefined
  app = createApp({
    setup() {
      form = useFile<File>({
        async read() {
          if (!isReadable) throw new Error('INTERNAL_ERROR')
          return stored
        },
        known: opened,
        draftOf: ({ name, value }) => ({ name: textOf(name), code: textOf(value) }),
        async store({ name, code }) {
          keep({ name, value: code }, 2)
          const answer = stored
          if (beside) keep(beside, 2)
          if (!isAnswering) throw new NoAnswerError()
          return answer
        },
        unanswered: '',
        place: 'badge',
      })
      return () => null
    },
  })
  app.mount(document.createElement('div'))
  await expect.poll(() => form.draft).toBeTruthy()
})
afterEach(() => app.unmount())

async function save(change: Partial<File>): Promise<string | undefined> {
  Object.assign(form.draft!, change)
  await form.save()
  return form.refusal?.sentence
}

it.each([
  ['text', { value: 'theirs' }, { code: 'mine' }],
  ['name', { name: 'theirs' }, { name: 'mine' }],
])("replaces a colleague's %s only when asked twice", async (_, theirs, mine) => {
  keep(theirs, 3)
  expect(await save(mine)).toContain('changed since reading it')
  expect(form.refusal!.lines).toEqual([expect.stringContaining('theirs')])
  expect(stored).toMatchObject(theirs)
  expect(await save({})).toBeUndefined()
  expect(stored).not.toMatchObject(theirs)
})

it('asks again about what a colleague saved after the question', async () => {
  for (const value of ['theirs', 'theirs, and more']) {
    keep({ value }, 3)
    expect(await save({ code: 'mine' })).toContain('changed since reading it')
  }
  expect(await save({})).toBeUndefined()
})

it('tells whose text was replaced by a save at the same moment', async () => {
  beside = { value: 'theirs' }
  expect(await save({ code: 'mine' })).toContain('changed since reading it')
  expect([form.draft!.code, form.changed]).toEqual(['mine', ['code']])
  beside = undefined
  expect([await save({}), stored.value]).toEqual([undefined, 'mine'])
})

it.each([
  ['text', { value: 'theirs' }, { name: 'mine' }],
  ['name', { name: 'theirs' }, { code: 'mine' }],
])("keeps a colleague's %s where only the other was changed", async (_, theirs, mine) => {
  keep(theirs, 3)
  await save(mine)
  expect(form.refusal!.lines).toEqual([])
  expect(await save({})).toBeUndefined()
  expect(stored).toMatchObject(theirs)
  expect(Object.values(stored)).toContain('mine')
  expect(form.changed).toEqual([])
})

it('takes no own text for that of a colleague', async () => {
  isAnswering = false
  expect(await save({ code: 'one' })).toContain('did not answer')
  isAnswering = true
  expect(await save({ code: 'two' })).toBeUndefined()
  isReadable = false
  expect(await save({ code: 'three' })).toBeUndefined()
  expect(stored.value).toBe('three')
})
