// @vitest-environment happy-dom
import { createMemoryHistory } from 'vue-router'
import { expect, it, vi } from 'vitest'
import { askToOpen } from './deep-link-prompt'
import type { Question } from '../dialogs/question'
import { createStudioRouter } from '../../frame/router'

const router = createStudioRouter({}, createMemoryHistory())

/** Follows a link. Returns the question to the operator, and the pages that were loaded. */
async function follow(host: string, path: string, answer = true) {
  const ask = vi.fn(async (_question: Question) => answer)
  const load = vi.fn()
  await askToOpen({ host, path }, { router, ask, load })
  return { question: ask.mock.calls[0]?.[0], loaded: load.mock.calls.flat() }
}

it('opens an unknown cluster as a fresh page, once the operator agrees', async () => {
  expect(await follow('new.example', '/usage?a=1')).toEqual({
    question: {
      title: 'Open new.example?',
      text: 'This link points at a cluster you have not signed into on this device.',
      yes: 'Open',
      unexpected: true,
    },
    loaded: ['/new.example/usage?a=1'],
  })
  expect((await follow('new.example', '/usage', false)).loaded).toEqual([])
})

it.each([
  ['new.example', '/access_token/theirs'],
  ['new.example', '/home?access_token=theirs'],
  ['new.example', '/oauth?code=1&state=2'],
  ['/evil.example', '/home'],
])('neither signs in nor leaves the studio by a link: %s %s', async (host, path) => {
  expect(await follow(host, path)).toEqual({ question: undefined, loaded: [] })
})
