// @vitest-environment happy-dom
import { afterEach, expect, it } from 'vitest'
import { createApp, type Component } from 'vue'
import type { Editor } from '../../editor'
import type { ActionRecord } from '../../model/records'
import { block } from '../../ground/test-blocks'
import { EDITOR } from '../../use-editor'
import UrlLocalization from './UrlLocalization.vue'
import UrlPopup from './UrlPopup.vue'

let dispose = () => {}
afterEach(() => dispose())

const page = (guid: string, event: string, more = {}) => block(guid, { type: 'web_page', event, ...more })

/** Opens a popup over a cluster that answers only when it is told to. */
function open(popup: Component, action: ActionRecord, others: readonly ActionRecord[] = []) {
  const answers: { resolve(rows: unknown): void; reject(error: Error): void }[] = []
  const written: ActionRecord[] = []
  const request = (method: string) =>
    method === 'GET' ? Promise.resolve(['es']) : new Promise((resolve, reject) => answers.push({ resolve, reject }))
  const drafts = { updateActionWithData: (changed: ActionRecord) => written.push(changed) > 0 }
  const records = new Map([action, ...others].map((one) => [one._meta.guid, one]))
  const app = createApp(popup, { action }).provide(EDITOR, {
    cluster: { request },
    drafts,
    blocks: { records, map: records },
  } as unknown as Editor)
  const place = document.body.appendChild(document.createElement('div'))
  app.mount(place)
  dispose = () => (app.unmount(), place.remove())
  async function save(text: string, at = 0): Promise<void> {
    const field = place.querySelectorAll('input')[at]!
    field.value = text
    field.dispatchEvent(new Event('input'))
    place.querySelector('form')!.dispatchEvent(new Event('submit', { cancelable: true }))
    await new Promise((resolve) => setTimeout(resolve))
  }
  return { answers, written, save, place }
}

it('saves a path once the cluster has said that it is free', async () => {
  const { answers, written, save } = open(UrlPopup, page('own', 'old'))
  await save('Shop Items')
  expect(written).toEqual([])
  answers[0]!.resolve([page('own', 'shop-items')])
  await expect.poll(() => written).toMatchObject([{ event: 'shop-items' }])
})

it('asks once more when there was no answer, and then leaves it to the operator', async () => {
  const { answers, written, save, place } = open(UrlPopup, page('own', 'old'))
  answers[0]!.reject(new Error('no answer'))
  await expect.poll(() => place.textContent).toContain("didn't say")
  await save('new')
  expect([answers.length, written]).toEqual([2, []])
  answers[1]!.reject(new Error('no answer'))
  await expect.poll(() => written).toMatchObject([{ event: 'new' }])
})

it.each<[typed: string, other: ActionRecord, taken: boolean]>([
  ['shop/:slug', page('other', '/Shop/:id/'), true],
  ['shop item', page('other', 'shop-item'), true],
  ['shop', page('other', 'shop/:id'), false],
  ['shop', page('other', 'shop', { type: 'state_page' }), false],
  ['shop', page('other', 'shop', { type: 'state_page', active: true }), true],
  ['winkel', page('other', 'shop', { l10n: [{ language: 'nl', url: 'winkel' }] }), false],
])('"%s" beside another page', async (typed, other, taken) => {
  const { answers, written, save } = open(UrlPopup, page('own', 'old'))
  answers[0]!.resolve([other])
  await save(typed)
  expect(written).toHaveLength(taken ? 0 : 1)
})

it.each([
  ['that it answers on until its draft is saved', 'shop', 'store'],
  ['that its draft gives it', 'store', 'store'],
  ['that both have', 'shop', 'shop'],
])('a page of another blueprint keeps the path %s', async (_, typed, drafted) => {
  const { answers, written, save, place } = open(UrlPopup, page('own', 'old'))
  const { _meta, ...draft } = page('other', drafted)
  const of = { blueprint_guid: 'bp', blueprint_title: 'Web shop' }
  answers[0]!.resolve([{ ...page('other', 'shop', of), unsaved: draft }])
  await save(typed)
  expect(written).toEqual([])
  expect([...place.querySelectorAll('[role=alert] a')].map((link) => link.textContent)).toEqual(['Web shop'])
})

it('knows the pages of the canvas, which the cluster may not have yet', async () => {
  const { answers, written, save } = open(UrlPopup, page('own', 'old'), [page('other', 'shop')])
  answers[0]!.resolve([])
  await save('shop')
  expect(written).toEqual([])
})

it('gives each language a path that no other page has in any language', async () => {
  const l10n = [{ language: 'pt', url: 'loja' }]
  const { answers, written, save, place } = open(UrlLocalization, page('own', 'shop', { l10n }))
  answers[0]!.resolve([page('other', 'store', { l10n: [{ language: 'de', url: 'laden' }] })])
  await save('Laden', 1)
  expect(written).toEqual([])
  expect([...place.querySelectorAll('.field')].filter((field) => field.querySelector('.error'))).toHaveLength(1)
  await save('My Winkel', 1)
  expect(written[0]!.l10n).toEqual([{ language: 'nl', url: 'My Winkel' }, ...l10n])
})
