// @vitest-environment happy-dom
import { ClusterInfo } from '#core/cluster/cluster-info'
import { createApp, h, nextTick, shallowReactive } from 'vue'
import { expect, test, vi } from 'vitest'
import { block } from '../../ground/test-blocks'
import type { ActionRecord } from '../../model/records'
import { EDITOR } from '../../use-editor'
import TitleModal from './TitleModal.vue'

function show(title: string, hasWebPages = false) {
  vi.spyOn(ClusterInfo, 'hasUIComponents').mockResolvedValue(false)
  const state = shallowReactive({ blueprint: { _meta: { guid: 'bp' }, title, tags: [] }, blueprintTitleModal: true })
  const request = vi.fn(async (..._request: unknown[]) => ({}))
  const focusAction = vi.fn()
  const make = vi.fn<() => Promise<ActionRecord | undefined>>(async () => block('new'))
  const page = document.body.appendChild(document.createElement('div'))
  const app = createApp({ render: () => state.blueprintTitleModal && h(TitleModal) })
  app.provide(EDITOR, {
    state,
    cluster: { request },
    notify: vi.fn(),
    colors: () => ({}),
    canvas: { focusAction },
    types: { hasWebPages: async () => hasWebPages },
    popups: { addBlock: { make } },
  } as never)
  app.mount(page)

  async function name(title: string, namespace: string): Promise<void> {
    const fields = page.querySelectorAll('input')
    for (const [index, text] of [title, namespace].entries()) {
      fields[index]!.value = text
      fields[index]!.dispatchEvent(new Event('input'))
    }
    page.querySelector('form')!.dispatchEvent(new Event('submit'))
    for (let tick = 0; tick < 8; tick++) await nextTick()
  }
  return { state, request, make, focusAction, page, name }
}

const kinds = (page: Element) => [...page.querySelectorAll<HTMLButtonElement>('.starters button')]

test('a new blueprint gets a name, then its first block in the middle of the canvas', async () => {
  const { state, request, make, focusAction, page, name } = show('....')
  expect(page.querySelector('input')!.value).toBe('')
  await name('Returns desk', 'My Space!')
  const body = [
    { type: 'set.field', key: 'title', value: 'Returns desk' },
    { type: 'set.field', key: 'namespace', value: 'myspace' },
  ]
  const told = { body: { event: 'blueprint-renamed', message: {} } }
  expect(request.mock.calls).toEqual([
    ['PUT', 'blueprints/apply/bp', { body }],
    ['POST', 'blueprintactions/realtime/bp', told],
  ])
  expect(state.blueprint).toMatchObject({ title: 'Returns desk', namespace: 'myspace' })

  expect(kinds(page)).toHaveLength(7)
  expect(document.activeElement).toBe(kinds(page)[0])
  kinds(page)[0]!.dispatchEvent(new KeyboardEvent('keydown', { key: 'ArrowDown', bubbles: true }))
  expect(document.activeElement).toBe(kinds(page)[1])
  make.mockResolvedValueOnce(undefined)
  kinds(page)[1]!.click()
  await nextTick()
  expect(kinds(page)).toEqual([])
  // No block came, so there is another choice.
  await vi.waitFor(() => expect(document.activeElement).toBe(kinds(page)[0]))
  make.mockClear()
  kinds(page)
    .find(({ textContent }) => textContent!.includes('Build a Function'))!
    .click()
  await vi.waitFor(() => expect(state.blueprintTitleModal).toBe(false))
  expect(make).toHaveBeenCalledExactlyOnceWith(null, [50_000, 50_000], { type: 'trigger_custom_function' })
  await vi.waitFor(() => expect(focusAction).toHaveBeenCalledExactlyOnceWith('new'))
})

test('where there are web pages they come first, and the older pages say what they are', async () => {
  const { page, name } = show('....', true)
  await name('Shop', '')
  expect(kinds(page)[0]!.textContent).toContain('Build a Web Page')
  expect(kinds(page).filter(({ textContent }) => textContent!.includes('Deprecated'))).toHaveLength(1)
})

test('a blueprint with a name is only renamed, and a refused name keeps the dialog', async () => {
  const { state, request, page, name } = show('Orders')
  request.mockRejectedValueOnce(new Error('INSUFFICIENT_PERMISSIONS'))
  await name('Order intake', '')
  expect([state.blueprintTitleModal, state.blueprint.title, page.querySelector('input')!.value]).toEqual([
    true,
    'Orders',
    'Order intake',
  ])
  await name('Order intake', '')
  expect([state.blueprintTitleModal, state.blueprint.title]).toEqual([false, 'Order intake'])
})

test('a new namespace takes no name back that a colleague has given since', async () => {
  const { state, request, name } = show('Orders')
  await name('Orders', 'shop')
  const body = [{ type: 'set.field', key: 'namespace', value: 'shop' }]
  expect(request.mock.calls[0]).toEqual(['PUT', 'blueprints/apply/bp', { body }])
  expect(state.blueprint).toMatchObject({ title: 'Orders', namespace: 'shop' })
})
