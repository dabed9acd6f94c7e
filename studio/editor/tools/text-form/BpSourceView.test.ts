// @vitest-environment happy-dom
import { createCodeEditor } from '#components/code-editor/code-editor'
import { questions } from '#core/dialogs/question'
import { undo } from '@codemirror/commands'
import { EditorView } from '@codemirror/view'
import { afterEach, expect, test } from 'vitest'
import { createApp, shallowReactive } from 'vue'
import type { Editor } from '../../editor'
import { EDITOR } from '../../use-editor'
import BpSourceView from './BpSourceView.vue'
import { createEventhub } from '#core/events/eventhub'
import { createBlocks } from '../../ground/blocks'
import { createJournal } from '../../edits/journal/journal'
import { block } from '../../ground/test-blocks'
import { createSource } from './source'
import { createTextForm } from './text-form'

let dispose = () => {}
const kept = shallowReactive(new Map<string, unknown>())
const drafts = {
  drain: async () => true,
  typedBefore: kept,
  keepTyped: (place: string, read: () => unknown) => void kept.set(place, read()),
  dropTyped: (place: string) => void kept.delete(place),
  areTextsKept: () => true,
  updateActions: () => true,
}
afterEach(() => dispose())

test('an edited text is not left by accident', async () => {
  const state = shallowReactive({ blueprint: { _meta: { guid: 'bp' } }, timelineMode: false })
  const textForm = createTextForm({
    blocks: createBlocks(),
    components: { selectComponent: async () => null } as never,
    journal: createJournal(),
    username: () => 'me',
    drafts,
    hub: createEventhub(),
    notify() {},
    panels: [],
    state: state as never,
    loading: { refresh: async () => {} },
  })
  const request = async (method: string) => (method === 'GET' ? { source: 'a = b()' } : { staged: 1 })
  const editor = {
    cluster: { request },
    drafts,
    state,
    views: { textForm },
    isEditor: () => true,
    isReadOnly: { value: false },
  }
  const app = createApp(BpSourceView).provide(EDITOR, editor as unknown as Editor)
  const page = document.body.appendChild(document.createElement('div'))
  dispose = () => app.unmount()
  textForm.setViewMode('code')
  app.mount(page)
  const mayClose = () => dispatchEvent(new Event('beforeunload', { cancelable: true }))
  await expect.poll(() => page.textContent).toContain('a = b()')
  expect([await textForm.mayLeave(), mayClose()]).toEqual([true, true])

  const text = EditorView.findFromDOM(page)!
  text.dispatch({ changes: { from: 0, insert: 'c = d()\n' } })
  await expect.poll(mayClose).toBe(false)
  // Who closes the window reads that the text comes back.
  const closing = Object.defineProperty(new Event('beforeunload'), 'returnValue', { value: '', writable: true })
  dispatchEvent(closing)
  expect(closing).toMatchObject({ returnValue: 'kept' })
  const leaving = textForm.mayLeave()
  questions.value[0]!.answer(false)
  expect(await leaving).toBe(false)
  page.querySelector<HTMLElement>('[title^="Load the blueprint"]')!.click()
  questions.value[0]!.answer(false)
  expect(text.state.doc.toString()).toContain('c = d()')

  page.querySelector<HTMLElement>('.btn-primary')!.click()
  await expect.poll(mayClose).toBe(true)
  expect(await textForm.mayLeave()).toBe(true)
})

test('undo leads back to the text as it was read last, and no further', async () => {
  const parent = document.createElement('div')
  const editor = createCodeEditor({ parent, label: '', language: [], theme: [], changed() {} })
  dispose = editor.dispose
  const texts = ['a = b()', 'a = c()']
  const request = async () => ({ source: texts.shift() }) as never
  const source = createSource({
    guid: 'bp',
    cluster: { request },
    editor,
    storage: localStorage,
    isReadOnly: () => false,
    sendPending: async () => true,
    staging: () => () => {},
  })
  for (const text of Array.from(texts)) {
    await source.exportSource()
    expect([undo(EditorView.findFromDOM(parent)!), editor.text()]).toEqual([false, text])
  }
})

test('what the cluster changed for a staged text is one step to undo, without what others did meanwhile', async () => {
  const [blocks, journal] = [createBlocks(), createJournal()]
  const mine = { modified_user: 'me' }
  blocks.put(['kept', 'changed', 'removed', 'theirs'].map((guid) => block(guid, mine)))
  const refresh = async () =>
    blocks.put([
      block('kept', mine),
      block('changed', { ...mine, value: 'new' }),
      block('removed', { ...mine, is_removed: true }),
      block('theirs', { modified_user: 'ines', value: 'new' }),
      block('made', { ...mine, is_created: true }),
    ])
  const { staging } = createTextForm({
    drafts,
    blocks,
    journal,
    hub: createEventhub(),
    notify() {},
    panels: [],
    state: {} as never,
    username: () => 'me',
    loading: { refresh } as never,
    components: { selectComponent: async () => null } as never,
  })
  await staging('Staged text')()
  const { transactions } = journal.content()
  expect(transactions.map(({ description }) => description)).toEqual(['Staged text'])
  expect(transactions[0]!.operations.map(({ type, actionGuid }) => `${type} ${actionGuid}`)).toEqual([
    'update changed',
    'delete removed',
    'create made',
  ])
})
