// @vitest-environment happy-dom
import { createMemoryHistory } from 'vue-router'
import { expect, it, vi } from 'vitest'
import { askToOpen } from './deep-link-prompt'
import { createStudioRouter } from './router'

const router = createStudioRouter({}, createMemoryHistory())

/** How often the operator was asked, and the pages loaded. */
function follow(host: string, path: string, answer = true) {
  const confirm = vi.fn((_question?: string) => answer)
  const assign = vi.fn()
  askToOpen({ host, path }, router, { confirm, location: { assign } })
  return { question: confirm.mock.calls[0]?.[0], loaded: assign.mock.calls.flat() }
}

it('opens an unknown cluster as a fresh page, once the operator agrees', () => {
  expect(follow('new.example', '/usage?a=1')).toEqual({
    question: 'Open new.example?\n\nThis link points at a cluster you have not signed into on this device.',
    loaded: ['/new.example/usage?a=1'],
  })
  expect(follow('new.example', '/usage', false).loaded).toEqual([])
})

it.each([
  ['new.example', '/access_token/theirs'],
  ['new.example', '/home?access_token=theirs'],
  ['new.example', '/oauth?code=1&state=2'],
  ['/evil.example', '/home'],
])('neither signs in nor leaves the studio by a link: %s %s', (host, path) => {
  expect(follow(host, path)).toEqual({ question: undefined, loaded: [] })
})
