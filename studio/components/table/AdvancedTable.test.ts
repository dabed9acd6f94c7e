// @vitest-environment happy-dom
import { ClusterRest, NoAnswerError } from '#core/cluster/cluster-rest'
import { ClusterSocket } from '#core/cluster/cluster-socket'
import { eventhub } from '#core/events/eventhub'
import * as navigation from '#core/window/navigation'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createApp, h, shallowReactive, type App } from 'vue'
import AdvancedTable from './AdvancedTable.vue'
import { html } from '#core/text/html'
import type { Row, TableProps } from './types'

interface Sent {
  method: string
  path: string
  body: { bool: { must: unknown[] }; limit: number; request_cache: boolean; sort: object }
}
let app: App | undefined
let sent: Sent[]
let people: Row[]
let refused: Record<string, string>

const person = (name: string): Row => ({ name, age: 7, _meta: { guid: name } })
const columns: TableProps['columns'] = [
  { name: 'name', convert: 'components-name' },
  { name: 'age', render: (value) => html`<b data-filter-field="age">${value}</b>` },
]

beforeEach(() => {
  vi.useFakeTimers()
  sessionStorage.clear()
  localStorage.clear()
  history.replaceState(null, '', '/h.example/list?debug=1')
  vi.spyOn(ClusterRest, 'customHost', 'get').mockReturnValue('h.example')
  people = ['ann', 'bob', 'cas'].map(person)
  refused = {}
  sent = []
  vi.spyOn(ClusterSocket, 'request').mockImplementation(async (method = '', path, { body } = {}) => {
    sent.push({ method, path, body: body as Sent['body'] })
    if (refused[path]) throw new Error(refused[path])
    if (method === 'DELETE') people = people.filter(({ name }) => path !== `people/${String(name)}`)
    return { hits: people.length, results: people } as never
  })
})
afterEach(() => {
  app?.unmount()
  vi.useRealTimers()
})

const settle = (ms = 0) => vi.advanceTimersByTimeAsync(ms)
const $ = <E extends HTMLElement>(selector: string) => document.querySelector<E>(selector)!
const button = (text: string) =>
  [...document.querySelectorAll('button')].find((one) => (one.textContent.trim() || one.title) === text)!
const box = () => $<HTMLInputElement>('.search-box input')
const names = () => [...document.querySelectorAll('.row-title')].map((one) => one.textContent)

async function mount(given: Partial<TableProps> = {}) {
  const props = shallowReactive({ api: 'people/search', columns, ...given })
  document.body.innerHTML = '<div class="content"><div id="app"></div></div>'
  app = createApp({ render: () => h(AdvancedTable, props, { 'empty-state': () => 'Nobody yet' }) })
  app.mount('#app')
  await settle()
  return props
}

async function type(text: string): Promise<void> {
  box().value = text
  box().dispatchEvent(new Event('input'))
  await settle()
}

async function press(key: string, target: Element = document.body, options: KeyboardEventInit = {}) {
  target.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true, ...options }))
  await settle()
}

test('a refused first search shows why, and can be tried again', async () => {
  refused = { 'people/search': 'INSUFFICIENT_PERMISSIONS' }
  await mount()
  expect($('.data-table').textContent).toContain('Your account may not see this. INSUFFICIENT_PERMISSIONS')
  expect($('.data-table').textContent).not.toContain('No results found')
  refused = {}
  button('Try again').focus()
  button('Try again').click()
  await settle()
  expect([names(), $('[role=alert]')]).toEqual([['ann', 'bob', 'cas'], null])
  expect(document.activeElement).toBe($('.row-title').closest('tr'))
  // An Enter that is still held down was meant for the button.
  const opened = vi.fn()
  $('.row-title').addEventListener('click', opened)
  await settle(1000)
  await press('Enter', document.activeElement!, { repeat: true })
  expect(opened).not.toHaveBeenCalled()
})

test('the options name what can be sorted by as the list does', async () => {
  await mount({ columns: [{ name: '_meta.updated', as: 'Changed' }, ...columns], sortablecolumns: ['_meta.updated'] })
  button('Table options').click()
  await settle()
  const [, sortBy] = document.querySelectorAll('[role=dialog] select')
  expect([...sortBy!.children].map((option) => option.textContent.trim())).toEqual(['_meta.created', 'Changed'])
})

test('the columns stay open at a double click on their button, and close at the next press beside them', async () => {
  await mount()
  button('Columns').click()
  await settle()
  const isOpenAfter = async (detail: number) => {
    $('.overlay').dispatchEvent(new MouseEvent('click', { detail }))
    await settle()
    return $('.overlay') !== null
  }
  expect([await isOpenAfter(2), await isOpenAfter(1)]).toEqual([true, false])
})

test('without the cluster a list says so, and comes by itself when it is back', async () => {
  vi.spyOn(ClusterSocket, 'request').mockRejectedValueOnce(new Error('NO_ANSWER'))
  ClusterSocket.state = 'closed'
  await mount()
  expect([$('.state strong').textContent, $('.kelm-spinner')]).toEqual(['No connection', null])
  ClusterSocket.state = undefined
  eventhub.emit('connection:state', 'open')
  await settle()
  expect([names(), $('.state')]).toEqual([['ann', 'bob', 'cas'], null])
})

test.each([
  ['the connection is back', () => eventhub.emit('connection:state', 'open')],
  ['somebody comes back to the window', () => eventhub.emit('window:back')],
])('a list shows what changed meanwhile once %s', async (_, happens) => {
  await mount()
  people = ['dan'].map(person)
  happens()
  expect($('.kelm-spinner')).toBeNull()
  await settle()
  expect([names(), sent.at(-1)!.body.request_cache]).toEqual([['dan'], false])
})

test('only without a search does an empty list say that there is nothing yet', async () => {
  people = []
  await mount()
  expect($('.state').textContent).toBe('Nobody yet')
  await type('zed')
  await settle(250)
  expect($('.state').textContent).toContain('No results found')
})

test('typing searches once it pauses; Enter at once, and the finished filters become chips', async () => {
  await mount()
  await type('an')
  await settle(200)
  await type('ann')
  await settle(200)
  expect(sent).toHaveLength(1)
  await settle(50)
  expect(sent).toHaveLength(2)
  await type('age:>5 ann')
  await press('Enter', box())
  expect(sent).toHaveLength(3)
  expect([$('.chip').textContent.trim(), box().value]).toEqual(['age > 5', 'ann'])
  expect(location.search).toBe('?search=age%3A%3E5%20ann&limit=100')
})

test('comes back with the search that it was left with, also where it leaves the address alone', async () => {
  await mount({ tableKey: 'mine' })
  await type('name:"a&b #+" x')
  await press('Enter', box())
  app!.unmount()
  await mount({ tableKey: 'mine' })
  expect([$('.chip').textContent.trim(), box().value]).toEqual(['name = a&b #+', 'x'])
  expect(location.search).toBe('?debug=1')
})

test('a click on a marked value filters, one on a link opens its page without a reload', async () => {
  const goTo = vi.spyOn(navigation, 'goTo').mockResolvedValue(true)
  await mount()
  for (const mark of document.querySelectorAll<HTMLElement>('[data-filter-field]')) mark.click()
  await settle()
  expect([document.querySelectorAll('.chip').length, sent.length]).toEqual([1, 2])
  $('.row-title').click()
  expect(goTo).toHaveBeenCalledWith('/h.example/components/edit/ann')
})

test('a click below a title opens its page too, but not one on something else there, or to select a text', async () => {
  const goTo = vi.spyOn(navigation, 'goTo').mockResolvedValue(true)
  const note = html`<a class="row-title" href="/h.example/users/ann">Ann</a><small>ann@h.example</small
    ><button>x</button>`
  await mount({ columns: [{ name: 'name', render: () => note }] })
  $('td button').click()
  getSelection()!.selectAllChildren($('td small'))
  $('td small').click()
  expect(goTo).not.toHaveBeenCalled()
  getSelection()!.removeAllRanges()
  $('td small').click()
  expect(goTo.mock.calls).toEqual([['/h.example/users/ann']])
  // The browser opens another window for a link that gets a press of the middle button.
  const pressed = vi.fn((event: MouseEvent) => event.preventDefault())
  $('.row-title').addEventListener('click', pressed)
  $('td small').dispatchEvent(new MouseEvent('auxclick', { button: 1, bubbles: true }))
  expect(pressed.mock.calls).toMatchObject([[{ button: 1 }]])
})

test('rows are walked and opened with the keyboard, but not while typing', async () => {
  await mount()
  const opened = vi.fn((event: Event) => event.preventDefault())
  document.body.addEventListener('click', opened, { capture: true, once: true })
  await press('j')
  expect($('.is-focus')).toBe(null)
  $('.data-table').dispatchEvent(new MouseEvent('mouseenter'))
  // The first keys may be meant for the page before.
  for (const key of ['k', 'Enter']) await press(key)
  expect(opened).not.toHaveBeenCalled()
  await press('ArrowUp')
  await press('J')
  await press('j', box())
  expect($('.is-focus').textContent).toContain('bob')
  await press('Enter')
  expect((opened.mock.calls[0]![0].target as Element).textContent).toBe('bob')
  await press('k', document.body, { ctrlKey: true })
  expect(document.activeElement).toBe(box())
  // The search box's own list takes the arrows first.
  for (const key of ['ArrowDown', 'Escape', 'ArrowDown']) await press(key, box())
  expect($('.is-focus').textContent).toContain('ann')
  await press('r')
  expect(sent.at(-1)!.body.request_cache).toBe(false)
})

test('the row that was marked with the keyboard is the one that opens, also when others came before it', async () => {
  await mount()
  $('.data-table').focus()
  for (const key of ['ArrowDown', 'ArrowDown']) await press(key, $('.data-table'))
  people = ['abe', 'ada', ...names()].map((name) => person(name!))
  eventhub.emit('window:back')
  await settle()
  expect($('.is-focus').textContent).toContain('bob')
  const opened = vi.fn((event: Event) => event.preventDefault())
  document.body.addEventListener('click', opened, { capture: true, once: true })
  await press('Enter', $('.data-table'))
  expect((opened.mock.calls[0]![0].target as Element).textContent).toBe('bob')
})

test('with two lists on a page the keys go to the one under the pointer', async () => {
  document.body.innerHTML = '<div id="app"></div>'
  const lists = ['one/search', 'two/search'].map((api) => h(AdvancedTable, { api, columns }))
  app = createApp({ render: () => lists })
  app.mount('#app')
  await settle()
  const [one, two] = document.querySelectorAll<HTMLElement>('.data-table')
  one!.focus()
  await press('r', one)
  two!.dispatchEvent(new MouseEvent('mouseenter'))
  await press('r', one)
  two!.dispatchEvent(new MouseEvent('mouseleave'))
  await press('r', one)
  expect(sent.map(({ path }) => path).slice(2)).toEqual(['one/search', 'two/search', 'one/search'])
})

test('the way back in the browser brings the chosen order again, a new visit does not', async () => {
  history.replaceState({ position: 1 }, '')
  const list = { sortablecolumns: ['name'], defaultSort: 'age:asc' }
  await mount(list)
  button('name').click()
  await settle()
  const left: unknown = history.state
  for (const entry of [{ position: 2 }, left]) {
    app!.unmount()
    history.replaceState(entry, '')
    await mount(list)
  }
  const [own, chosen] = [{ age: ['asc'] }, { name: ['desc'] }]
  expect(sent.map(({ body }) => body.sort)).toEqual([own, chosen, own, chosen])
})

test('a row is deleted after a question; a refusal is told in the row', async () => {
  await mount({ removeApi: 'people/' })
  button('Delete').focus()
  button('Delete').click()
  await settle()
  expect($('.ask').textContent).toContain('Delete this item? ann')
  refused = { 'people/ann': 'IN_USE' }
  $('.ask .btn-danger').click()
  await settle()
  expect($('.ask').textContent).toMatch(/Couldn't delete this item ann\s*IN_USE/)
  button('Dismiss').click()
  refused = {}
  await settle()
  expect(document.activeElement).toBe(button('Delete'))
  button('Delete').click()
  await settle()
  $('.ask .btn-danger').click()
  await settle()
  expect([names(), sent.at(-1)!.path]).toEqual([['bob', 'cas'], 'people/search'])
  expect(document.activeElement).toBe($('.data-table'))
})

/** The second press of a double click hits whatever the first one has brought up under the pointer. */
const secondPress = (selector: string) =>
  $(selector).dispatchEvent(new MouseEvent('click', { detail: 2, bubbles: true }))

test('a double click asks, and does not answer the question', async () => {
  await mount({ removeApi: 'people/', select: true })
  button('Delete').click()
  await settle()
  secondPress('.ask .btn-danger')
  await settle()
  button('Cancel').click()
  await settle()
  $('tbody .check').click()
  await settle()
  button('Delete selected').click()
  await settle()
  secondPress('.save-bar .btn-danger')
  secondPress('.save-bar .btn:not(.btn-danger)')
  await settle()
  expect(sent.some(({ method }) => method === 'DELETE')).toBe(false)
  expect($('.save-bar').textContent).toContain('Delete 1 item?')
})

test('a double click on a tag filters by it, and neither opens nor adds what has moved under the pointer', async () => {
  const goTo = vi.spyOn(navigation, 'goTo').mockResolvedValue(true)
  people = ['a', 'b'].map((guid) => ({ title: guid, tags: [{ name: guid, _meta: { guid } }], _meta: { guid } }))
  await mount({ columns: [{ name: 'title', convert: 'blueprint-row' }] })
  $('.tag').click()
  for (const next of ['.tag', '.row-title', '.row-meta']) secondPress(next)
  await settle()
  expect([goTo.mock.calls, document.querySelectorAll('.chip').length]).toEqual([[], 1])
})

test('the selection is deleted after one question that tells what of it is not on screen', async () => {
  await mount({ removeApi: 'people/', select: true })
  for (const at of [0, 1]) document.querySelectorAll<HTMLElement>('tbody .check')[at]!.click()
  const all = people
  people = [all[1]!, all[2]!]
  eventhub.emit('advanced-table:refresh')
  await settle()
  const checks = [...document.querySelectorAll<HTMLInputElement>('.check')]
  expect(checks.map(({ checked }) => checked)).toEqual([false, true, false])
  button('Delete selected').click()
  await settle()
  expect($('.save-bar').textContent).toMatch(/Delete 2 items\?\s+1 of them is not on screen/)
  expect(sent.some(({ method }) => method === 'DELETE')).toBe(false)
  $('.save-bar .btn-danger').focus()
  $('.save-bar .btn-danger').click()
  await settle()
  expect(sent.filter(({ method }) => method === 'DELETE').map(({ path }) => path)).toEqual(['people/ann', 'people/bob'])
  expect([names(), $('.save-bar')]).toEqual([['cas'], null])
  expect(document.activeElement).toBe($('.data-table'))
})

test('a blueprint whose restoring was not answered is asked for again, and leaves the list', async () => {
  await mount({ columns: [...columns!, { name: 'restore', convert: 'blueprint-restore' }] })
  vi.mocked(ClusterSocket.request).mockRejectedValueOnce(new NoAnswerError())
  button('Restore').click()
  await settle(100)
  expect([names(), sent.filter(({ path }) => path === 'blueprints/restore').length]).toEqual([['bob', 'cas'], 1])
})

test('other clauses of the page search again, the same ones in a new list do not', async () => {
  const props = await mount({ must: [{ term: { a: 1 } }] })
  props.must = [{ term: { a: 1 } }]
  await settle(300)
  expect(sent).toHaveLength(1)
  props.must = [{ term: { a: 2 } }]
  await settle(300)
  expect(sent.at(-1)!.body.bool.must).toEqual([{ term: { a: 2 } }])
})

test('a page size from the options is asked for, in the order that was chosen', async () => {
  await mount()
  button('Table options').click()
  await settle()
  const [limit, key] = document.querySelectorAll<HTMLSelectElement>('.modal select')
  limit!.value = '20'
  key!.value = 'name'
  for (const select of [limit, key]) select!.dispatchEvent(new Event('change'))
  $('.modal form, form.modal').dispatchEvent(new Event('submit'))
  await settle()
  expect([names(), sent.length]).toEqual([['cas', 'bob', 'ann'], 1])
  await settle(250)
  expect(sent.at(-1)!.body).toMatchObject({ limit: 20, sort: { name: ['desc'] } })
})

test('leaves nothing behind', async () => {
  const listeners = new Set<string>()
  for (const target of [window, document]) {
    const { addEventListener: add, removeEventListener: remove } = target
    vi.spyOn(target, 'addEventListener').mockImplementation((name: string, ...rest: unknown[]) => {
      listeners.add(name)
      add.call(target, name, ...(rest as [never]))
    })
    vi.spyOn(target, 'removeEventListener').mockImplementation((name: string, ...rest: unknown[]) => {
      listeners.delete(name)
      remove.call(target, name, ...(rest as [never]))
    })
  }
  await mount({ pollInterval: 100 })
  await settle(250)
  expect([sent.length, listeners.size > 0]).toEqual([3, true])
  await type('x')
  app!.unmount()
  app = undefined
  eventhub.emit('advanced-table:refresh')
  await settle(1000)
  expect([sent.length, vi.getTimerCount(), [...listeners]]).toEqual([3, 0, []])
})
