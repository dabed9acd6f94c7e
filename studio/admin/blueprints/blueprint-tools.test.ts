// @vitest-environment happy-dom
import { ClusterRest } from '#core/cluster/cluster-rest'
import { ClusterSocket } from '#core/cluster/cluster-socket'
import { eventhub } from '#core/events/eventhub'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createApp, type App, type Component } from 'vue'
import { createMemoryHistory, createRouter, type Router } from 'vue-router'
import ActionsBlockSearch from './block-search/ActionsBlockSearch.vue'
import UnusedFlows from './block-search/UnusedFlows.vue'
import ActionsearchRedirect from './ActionsearchRedirect.vue'
import BlueprintFieldsDetails from './BlueprintFieldsDetails.vue'
import RemovedBlueprints from './RemovedBlueprints.vue'

type Answer = (body: never) => unknown
let answers: Record<string, Answer>
let asked: string[]
let app: App | undefined
let router: Router

const refuse = (code: string) => () => {
  throw new Error(code)
}
const block = (guid: string, more: object = {}) => ({ type: 'storage', blueprint_guid: 'bp', ...more, _meta: { guid } })
const found = (...types: string[]) => ({ hits: types.length, results: types.map((type) => block(type, { type })) })

const text = () => document.body.textContent!.replaceAll(/\s+/g, ' ')
const sees = (part: string) => vi.waitFor(() => expect(text()).toContain(part))
const button = (name: string) =>
  [...document.querySelectorAll('button')].find((one) => (one.textContent!.trim() || one.title) === name)!
function press(name: string): void {
  button(name).focus()
  button(name).click()
}
function type(typed: string): void {
  const field = document.querySelector('input')!
  field.value = typed
  field.dispatchEvent(new Event('input'))
}

beforeEach(() => {
  ClusterRest.customHost = 'h'
  window.type_colors = {}
  sessionStorage.clear()
  history.replaceState(null, '', '/h/tools')
  asked = []
  answers = { 'blueprints/search': () => [{ title: 'Order intake', _meta: { guid: 'bp' } }] }
  vi.spyOn(ClusterSocket, 'request').mockImplementation(async (_, path, { body } = {}) => {
    asked.push(path)
    return (await answers[path]!(body as never)) as never
  })
})
afterEach(() => {
  app?.unmount()
  document.body.innerHTML = ''
})

async function open(page: Component, route = '/'): Promise<void> {
  const paths = ['/:host/bpfields/:id', '/:host/to/:guid', '/:any(.*)*']
  router = createRouter({ history: createMemoryHistory(), routes: paths.map((path) => ({ path, component: {} })) })
  await router.push(route)
  app = createApp(page)
  app.use(router)
  app.mount(document.body.appendChild(document.createElement('div')))
}

test('one search follows a pause in typing; an answer to an older text comes too late', async () => {
  let answerLate: (answer: unknown) => void = () => {}
  answers['blueprintactions/search'] = () => new Promise((resolve) => (answerLate = resolve))
  await open(ActionsBlockSearch)
  await sees('No actions found')
  type('sto')
  type('stock & #1')
  await vi.waitFor(() => expect(asked).toEqual(['blueprintactions/search']))
  expect(new URLSearchParams(location.search).get('search')).toBe('stock & #1')

  eventhub.emit('connection:state', 'closed')
  await sees('No connection')
  eventhub.emit('connection:state', 'open')
  await sees('Searching...')
  answers['blueprintactions/search'] = () => found('newer')
  type('type:=newer')
  await sees('newer')
  answerLate(found('older', 'older'))
  await sees('1 result')
  await sees('Order intake')
  expect(document.querySelector('td a')!.getAttribute('href')).toBe('/h/blueprints/view/bp?a=newer')
  expect(text()).not.toContain('older')
})

test('what could not be searched is a failure, not an empty list', async () => {
  answers['blueprintactiontypes/search'] = refuse('INTERNAL_ERROR')
  answers['blueprintactions/search'] = () => found('function_log')
  await open(UnusedFlows)
  await sees('INTERNAL_ERROR')
  expect(text()).not.toMatch(/in use|enter a search term/)
  answers['blueprintactiontypes/search'] = () => [{ type: 'function_log', first_in_pin_type: 'flow' }]
  press('Try again')
  await sees('function_log')
})

test('of the blocks that match more can be read', async () => {
  const types = Array.from({ length: 60 }, (_, at) => `type-${at}`)
  const answer = ({ limit }: { limit: number }) => ({ hits: 60, results: found(...types).results.slice(0, limit) })
  answers['blueprintactions/search'] = answer
  history.replaceState(null, '', '?search=type&limit=odd')
  await open(ActionsBlockSearch)
  await sees('type-19')
  expect(text()).not.toContain('type-20')
  answers['blueprintactions/search'] = refuse('INTERNAL_ERROR')
  press('Show more')
  // The failure shows where more was asked for, as the top of the list may be out of sight.
  await vi.waitFor(() => expect(document.querySelector('tbody')!.textContent).toContain('INTERNAL_ERROR'))
  expect(document.activeElement).toBe(button('Try again'))
  answers['blueprintactions/search'] = answer
  press('Try again')
  await sees('type-59')
  expect(document.activeElement!.textContent).toContain('type-20')
  expect(text()).not.toContain('Show more')
})

test('a page that was left searches no more', async () => {
  await open(ActionsBlockSearch)
  type('stock')
  app!.unmount()
  app = undefined
  history.replaceState(null, '', '/h/elsewhere')
  await new Promise((resolve) => setTimeout(resolve, 300))
  expect([asked, location.search]).toEqual([[], ''])
})

test.each([
  ['one block', [block('0123456789')], '/h/blueprints/view/bp?a=01234567'],
  ['none', [], '/h/notfound'],
  ['several', [block('01'), block('02')], '/h/to/0'],
])('the beginning of a guid that is that of %s leads to the right page', async (_, blocks, page) => {
  answers['blueprintactions/search'] = () => blocks
  await open(ActionsearchRedirect, '/h/to/0')
  await vi.waitFor(() => expect(router.currentRoute.value.fullPath).toBe(page))
  if (blocks.length > 1) await sees('Order intake')
})

test('a refused redirect is no missing page', async () => {
  answers['blueprintactions/search'] = refuse('INTERNAL_ERROR')
  await open(ActionsearchRedirect, '/h/to/0')
  await sees('INTERNAL_ERROR')
  expect(router.currentRoute.value.fullPath).toBe('/h/to/0')
})

test('a field tells how many blueprints use it, whatever is typed above their list', async () => {
  answers['blueprintfields/f'] = () => ({ field: 'lines', type: 'array', type_subtype: 'object' })
  answers['blueprints/search'] = ({ count }: { count?: true }) => (count ? 1 : { hits: 0, results: [] })
  await open(BlueprintFieldsDetails, '/h/bpfields/f')
  await sees('Used in blueprintsonce')
  await sees('Field Sub Typeobject')
})

test('a field whose uses could not be counted is not called unused', async () => {
  answers['blueprintfields/f'] = () => ({ field: 'lines' })
  answers['blueprints/search'] = ({ count }: { count?: true }) => (count ? refuse('SLOW')() : { hits: 0, results: [] })
  await open(BlueprintFieldsDetails, '/h/bpfields/f')
  await sees('SLOW')
  expect(text()).not.toContain('0 times')
})

test('a removed blueprint shows its fields, and stays in the list when its restore is refused', async () => {
  const fields = Array.from({ length: 11 }, (_, at) => `field-${at}`)
  const removed = { title: 'Old', info: { fields, storages: fields.slice(1) }, _meta: { guid: 'a' } }
  answers['blueprints/search'] = () => ({ hits: 1, results: [removed] })
  answers['blueprints/restore'] = refuse('INSUFFICIENT_PERMISSIONS')
  const told = vi.fn()
  eventhub.on('notifications:open', told)
  await open(RemovedBlueprints)
  await sees('Old')
  press('Fields')
  await sees('field-10')
  const filter = document.querySelector<HTMLInputElement>('.modal input')!
  filter.value = ' D-1 '
  filter.dispatchEvent(new Event('input'))
  await vi.waitFor(() => expect(document.querySelectorAll('.modal li')).toHaveLength(2))
  press('Close')
  await vi.waitFor(() => expect(document.querySelector('.modal')).toBeNull())
  press('Storages')
  await vi.waitFor(() => expect(document.querySelectorAll('.modal li')).toHaveLength(10))
  expect(document.querySelector('.modal input')).toBeNull()

  press('Restore')
  await vi.waitFor(() => expect(String(told.mock.lastCall?.[0].body)).toContain('INSUFFICIENT_PERMISSIONS'))
  expect(text()).toContain('Old')
  answers['blueprints/restore'] = () => ({})
  press('Restore')
  await vi.waitFor(() => expect(text()).not.toContain('Old'))
})
