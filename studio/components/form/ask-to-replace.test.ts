import { questions } from '#core/dialogs/question'
import { expect, it } from 'vitest'
import { askToReplace, contestedFields, newerValues, readToReplace } from './ask-to-replace'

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

it.each([
  ['a choice by the name that the form has for it', { group: 'dev' }, 'set Group to "Developers"'],
  ['yes or no', { group: 'old', locked: false }, 'set Locked to "No"'],
  ['what was emptied', { group: '' }, 'emptied Group'],
  ['no list or object', { group: { a: 1 } }, 'set Group to another value'],
])('the question names %s', async (_, stored, text) => {
  const [before, changed] = [
    { group: 'old', locked: true },
    { group: 'mine', locked: 'mine' },
  ]
  const names = { group: { dev: 'Developers' } }
  const labels = { group: 'Group', locked: 'Locked' }
  void askToReplace(newerValues(labels, { ...before, ...stored }, before, changed, names)).catch(() => {})
  expect(questions.value[0]!.text).toContain(`somebody else has ${text}. What`)
  questions.value[0]!.answer(false)
})
