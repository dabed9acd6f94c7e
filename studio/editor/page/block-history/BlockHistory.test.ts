// @vitest-environment happy-dom
import { createEventhub } from '#core/events/eventhub'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createApp, nextTick, type App } from 'vue'
import { block } from '../../ground/test-blocks'
import { EDITOR } from '../../use-editor'
import BlockHistory from './BlockHistory.vue'

interface Search {
  offset: number
  limit: number
}

/** The saves on the cluster, newest first. */
let saves: string[]
const request = vi.fn(async (_method: string, _path: string, { body }: { body: Search }) =>
  saves.slice(body.offset, body.offset + body.limit).map((value) => ({
    _meta: { guid: value, created: 1000 - Number(value.slice(1)) },
    noticeable_changes: [{ action_guid: 'b', type: 'changed_value', current_value: JSON.stringify(value) }],
  })),
)
const refuse = async () => {
  throw new Error('INTERNAL_ERROR')
}
let app: App

const foot = () => document.querySelector('footer')!.textContent.replaceAll(/\s+/g, ' ')
const shown = () => [...document.querySelectorAll('.new')].map(({ textContent }) => textContent)
const again = () => [...document.querySelectorAll('button')].find((one) => one.textContent === 'Try again')!

beforeEach(() => {
  saves = ['v1', 'v2', 'v3', 'v4', 'v5']
  const hub = createEventhub()
  app = createApp(BlockHistory)
  const editor = { hub, cluster: { request }, blocks: { records: new Map() }, types: { types: {} }, colors: () => ({}) }
  app.provide(EDITOR, editor as never)
  app.mount(document.body.appendChild(document.createElement('div')))
  request.mockClear()
  hub.emit('bp:historymodal', block('b'))
})
afterEach(() => app.unmount())

test('what was read stays when older changes are refused, and reading goes on from there', async () => {
  await vi.waitFor(() => expect(request).toHaveBeenCalledOnce())
  request.mockImplementationOnce(refuse)
  await vi.waitFor(() => expect(foot()).toContain('Older changes could not be read'))
  expect(shown()).toEqual(['v1'])

  // The next try fails too, while a colleague saves twice.
  request.mockImplementationOnce(refuse)
  saves.unshift('v-1', 'v0')
  again().click()
  await nextTick()
  await vi.waitFor(() => expect(foot()).toContain('Older changes could not be read'))
  expect(shown()).toEqual(['v1'])
  again().click()
  await vi.waitFor(() => expect(foot()).toContain('5 changes'))
  expect(shown()).toEqual(['v1', 'v2', 'v3', 'v4', 'v5'])
})
