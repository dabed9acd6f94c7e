// @vitest-environment happy-dom
import { createEventhub } from '#core/events/eventhub'
import { createApp } from 'vue'
import { createBlocks, type Blocks } from '../../ground/blocks'
import { block } from '../../ground/test-blocks'
import { expect, test, vi } from 'vitest'
import { lastModifiedText, useLastChange } from './last-change'

const state = { isLoading: false } as never
const now = Date.now() / 1000
const by = { created_by: { user: { firstname: 'Joost', lastname: 'Verhagen' } } }
const made = (hoursAgo: number) => ({ _meta: { guid: 'c', created: now - hoursAgo * 3600 } })

test.each([
  [
    'counts every kind of change',
    { ...by, ...made(3), actions_created: 2, actions_deleted: 1 },
    'Joost Verhagen • 3 changes • 3 hours ago',
  ],
  [
    'one revision is one change',
    { ...by, ...made(3), actions_modified: 0, revisions: [{}] },
    'Joost Verhagen • 1 change • 3 hours ago',
  ],
  ['older ones have a date', { ...made(48), actions_modified: 1 }, /^1 change • [A-Z][a-z]{2} \d{1,2}, \d{4}$/],
  ['no change yet', null, ''],
])('%s', (_name, record, text) => expect(lastModifiedText(record)).toMatch(text === '' ? /^$/ : text))

test("one's own save is shown until the cluster lists it, and no older one after that", async () => {
  const answers = [
    [{ ...made(5), actions_modified: 5 }],
    [{ ...made(5), actions_modified: 5 }],
    [{ ...made(0), actions_modified: 7 }],
    [{ ...made(5), actions_modified: 5 }],
  ]
  const cluster = { request: vi.fn(async () => answers.shift()), websocket_id: '' } as never
  const hub = createEventhub()
  const blocks = createBlocks()

  async function show(then: () => void = () => {}): Promise<string> {
    let text = { value: '' }
    const app = createApp({
      render: () => null,
      setup: () => void (text = useLastChange('bp', { blocks, cluster, hub, state })),
    })
    app.mount(document.createElement('div'))
    await vi.waitFor(() => expect(text.value).not.toBe(''))
    then()
    await new Promise((resolve) => setTimeout(resolve))
    app.unmount()
    return text.value
  }
  expect(await show(() => hub.emit('bp:save:completed', { ...made(1), actions_modified: 2 }))).toContain('2 changes')
  expect(await show()).toContain('2 changes')
  const askAgain = () => document.dispatchEvent(new Event('visibilitychange'))
  expect(await show(askAgain)).toContain('7 changes')
  expect(answers).toHaveLength(0)
  expect(sessionStorage).toHaveLength(0)
})

test.each<[string, (blocks: Blocks) => void]>([
  ['a draft is saved', (blocks) => blocks.put([block('draft')])],
  ['a return to a snapshot changes a block without a draft', (blocks) => blocks.put([block('a', { value: 'then' })])],
  ['it brings a block back', (blocks) => blocks.put([block('b')])],
  ['it removes one', (blocks) => blocks.remove(['a'])],
])('what somebody has saved is shown when the blocks say it: %s', async (_name, change) => {
  const blocks = createBlocks()
  blocks.put([block('a'), block('draft', { modified_user: 'joost' })])
  let saved = { ...made(5), actions_modified: 5 }
  const cluster = { request: async () => [saved] } as never
  let text = { value: '' }
  const setup = () => void (text = useLastChange('bp', { blocks, cluster, hub: createEventhub(), state }))
  const app = createApp({ render: () => null, setup })
  app.mount(document.createElement('div'))
  await expect.poll(() => text.value).toContain('5 changes')
  saved = { ...made(0), actions_modified: 7 }
  change(blocks)
  await expect.poll(() => text.value, { timeout: 3000 }).toContain('7 changes')
  app.unmount()
})
