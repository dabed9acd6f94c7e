import { questions } from '#core/question'
import { expect, it } from 'vitest'
import { contestedFields, readToReplace } from './ask-to-replace'

it('asks again about what others save while it asks, and hands on the record as it is then', async () => {
  let stored = { title: 'theirs', text: '' }
  const changed = { title: 'mine' }
  const agreed = readToReplace(
    async () => stored,
    (now, seen = { title: '', text: '' }) =>
      contestedFields(now, seen, changed).map((label) => ({ label, value: now.title })),
  )
  for (const title of ['theirs', 'newer']) {
    await expect.poll(() => questions.value[0]?.text).toContain(`title to "${title}"`)
    stored = { title: 'newer', text: 'also theirs' }
    questions.value[0]!.answer(true)
  }
  expect(await agreed).toEqual({ title: 'newer', text: 'also theirs' })
})
