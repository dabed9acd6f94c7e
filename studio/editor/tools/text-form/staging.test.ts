// @vitest-environment happy-dom
import 'fake-indexeddb/auto'
import { expect, test } from 'vitest'
import { createDrafts } from '../../edits/drafts/drafts'
import { createUndo } from '../../edits/history/undo'
import { createJournal } from '../../edits/journal/journal'
import { block } from '../../ground/test-blocks'
import { testGround } from '../../ground/test-ground'
import type { ActionRecord } from '../../model/records'
import { createTextForm } from './text-form'

const title = (value: string) => ({ element: 'main', key: 'title', value })
const DATE = {
  type: 'component_input_date',
  html: '<input bp-element="main" bp-inputevent="change">',
  attributes: [title('Day')],
  styling: [],
}

test('a component that was written as text has the pins and markup of one from the canvas, in one step to undo', async () => {
  const written: ActionRecord[] = []
  const cluster = {
    async request(_: string, path: string, { body }: { body?: unknown } = {}) {
      if (path === 'blueprintactiontypes/types') return [DATE]
      if (path === 'blueprintactions/bulkunsaved') written.push(...(body as ActionRecord[]))
      return {}
    },
  }
  const ground = testGround({ cluster, coreVersion: 110112 })
  const { blocks } = ground
  const blueprint = { _meta: { guid: 'bp' }, tags: [] }
  Object.assign(ground.state, { isLoading: false, currentCoreVersion: 110112, blueprint })
  const journal = createJournal()
  const drafts = createDrafts({ ...ground, journal })
  const staged = (guid: string, more: object = {}) =>
    block(guid, { type: DATE.type, is_created: true, modified_user: 'me', ...more })
  const refresh = async () => blocks.put([staged('bare'), staged('own', { attributes: [title('Until')] })])
  const textForm = createTextForm({ ...ground, drafts, journal, loading: { refresh } })

  await textForm.staging('Staged text')()
  const ids = (guid: string) => blocks.records.get(guid)!.custom_pins?.map(({ id }) => id)
  expect(ids('bare')).toEqual(['inputevent-change', 'class-main', 'style-main'])
  expect(ids('own')).toEqual(ids('bare'))
  await drafts.drain()
  expect(written.map(({ html }) => /title="(\w+)"/.exec(String(html))?.[1])).toEqual(['Day', 'Until'])
  createUndo({ ...ground, journal, drafts }).undoRecent()
  expect([...blocks.records.values()].map(({ is_removed }) => is_removed)).toEqual([true, true])
  expect(journal.revisionState.canUndo).toBe(false)
})
