// @vitest-environment happy-dom
import { ClusterSocket } from '#core/cluster/cluster-socket'
import { Format } from '#core/text/format'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { createApp, nextTick, type App, type Component } from 'vue'
import ModalRevisions from './ModalRevisions.vue'
import { removeQuestion } from './remove-question'
import RemoveModal from './RemoveModal.vue'
import { revisionChanges, revisionUser } from './revisions'

let app: App
let heard: unknown[][]
const EVENTS = ['onRemove', 'onDelete', 'onModalClose', 'onToggle']

function mount(component: Component, props: object): void {
  const hear = (name: string) => [name, (...args: unknown[]) => void heard.push([name, ...args])]
  const listeners = Object.fromEntries(EVENTS.map(hear))
  app = createApp(component, { ...listeners, ...props })
  app.mount('#app')
}
beforeEach(() => {
  document.body.innerHTML = '<button id="opener"></button><div id="app"></div>'
  document.getElementById('opener')!.focus()
  heard = []
})
afterEach(() => app?.unmount())

const alert = () => document.querySelector('[role=alert]')?.textContent
const button = (text: string) =>
  [...document.querySelectorAll('button')].find(({ textContent }) => textContent!.trim() === text)!
async function press(text: string): Promise<void> {
  button(text).click()
  await new Promise((resolve) => setTimeout(resolve))
}
async function escape(): Promise<void> {
  window.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' }))
  await nextTick()
}

test.each<[Parameters<typeof removeQuestion>[0], string]>([
  [{ item: { metadata: { queue_title: 'Mail' } }, queue: true }, 'delete: \u00a0Mail?'],
  [{ item: { service: 'mail', request: 'send' }, queue: true }, 'delete: \u00a0mail.send?'],
  [{ item: { storage: 'orders' }, event: true }, 'delete the event from orders?'],
  [
    { item: { name: 'orders' }, storages: true },
    'delete orders? Be aware that all data in this storage will be deleted permanently.',
  ],
  [{ template: { name: 'Shop' } }, 'delete Shop?'],
  [{ tag: { name: 'stock' } }, 'delete stock?'],
  [{ item: { title: 'Title', name: 'name' } }, 'delete: Title?'],
  [{ item: { firstname: 'Anouk', lastname: 'Visser' } }, 'delete: Anouk Visser?'],
])('%j is asked for by name', (request, text) => {
  const { before, name, after } = removeQuestion(request)
  expect(before + name + after).toBe(`Are you sure you want to ${text}`)
})

describe('RemoveModal', () => {
  const tag = { _meta: { guid: 'g1' }, name: 'stock' }

  test('hands the record over once, closes and gives the focus back', async () => {
    const item = { name: 'a' }
    mount(RemoveModal, { item, index: 3 })
    expect(document.activeElement!.getAttribute('role')).toBe('alertdialog')
    button('Delete').click()
    await press('Delete')
    expect(heard).toEqual([['onRemove', item, 3], ['onModalClose']])
    app.unmount()
    expect(document.activeElement!.id).toBe('opener')
  })

  test('a tag goes only when no blueprint uses it', async () => {
    const request = vi.spyOn(ClusterSocket, 'request')
    mount(RemoveModal, { tag, index: 0 })
    for (const [reply, reason] of [
      [1, '1 blueprint uses this tag.'],
      [3, '3 blueprints use this tag.'],
      [null, 'it may still be used by blueprints.'],
    ]) {
      request.mockResolvedValueOnce(reply)
      await press('Delete')
      expect(alert()).toBe(`Cannot delete "stock" because ${reason}`)
    }
    await escape()
    request.mockRejectedValueOnce(new Error('CLOSED'))
    await press('Delete')
    expect(heard).toEqual([])

    request.mockResolvedValueOnce(0)
    await press('Delete')
    expect(heard).toEqual([['onDelete', tag, 0], ['onModalClose']])
    expect(request).toHaveBeenLastCalledWith('post', 'blueprints/search', {
      body: { bool: { must: [{ term: { 'tags._meta.guid': { value: 'g1' } } }] }, count: true },
    })
  })

  test('an error of the page keeps the dialog open until it is cancelled', async () => {
    mount(RemoveModal, { tag: { name: 'new' }, error: 'IN_USE' })
    expect(alert()).toBe('IN_USE')
    await press('Delete')
    await escape()
    expect(heard).toEqual([['onDelete', { name: 'new' }, undefined]])
    expect(button('Delete').disabled).toBe(true)
    await press('Cancel')
    expect(heard.at(-1)).toEqual(['onModalClose'])
  })
})

test.each([
  [undefined, '-'],
  [{}, '-'],
  [{ firstname: 'Anouk' }, 'Anouk'],
  [{ username: 'anouk' }, 'anouk'],
  [{ firstname: 'BLUEPRINT', lastname: 'g1' }, 'BLUEPRINT: g1'],
  [{ firstname: 'BLUEPRINT' }, 'BLUEPRINT: UNKNOWN GUID'],
])('a revision by %j', (user, name) => expect(revisionUser({ user })).toBe(name))

test('the changes of a revision are readable text, whatever form they came in', () => {
  expect(revisionChanges({ changes_json: '{"a":1}', patch: 'p' })).toBe('{\n    "a": 1\n}')
  expect(revisionChanges({ changes_json: 'no json' })).toBe('no json')
  expect([revisionChanges({ patch: '- a' }), revisionChanges({})]).toEqual(['- a', '{}'])
})

test('revisions open one at a time, and Escape goes back step by step', async () => {
  const moment = 1709630851
  mount(ModalRevisions, { revisions: [{ executed: moment * 1000 }, { _meta: { created: moment }, changes_count: 4 }] })
  const rows = [...document.querySelectorAll<HTMLElement>('tbody tr')]
  const cells = rows.map((row) => [...row.children].map(({ textContent }) => textContent))
  const date = Format.dateTime(moment)
  expect(cells).toEqual([
    [date, '-', '1'],
    [date, '-', '4'],
  ])
  rows[1]!.click()
  await nextTick()
  expect(document.querySelector('pre')!.textContent).toBe('{}')
  await escape()
  expect([document.querySelector('pre'), heard]).toEqual([null, []])
  await escape()
  expect(heard).toEqual([['onToggle']])
})
