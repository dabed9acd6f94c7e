// @vitest-environment happy-dom
import { ClusterRest } from '#core/cluster/cluster-rest'
import { ClusterSocket } from '#core/cluster/cluster-socket'
import { eventhub } from '#core/events/eventhub'
import { afterEach, beforeEach, expect, test, vi, type MockInstance } from 'vitest'
import { createApp, type App } from 'vue'
import { createMemoryHistory, createRouter } from 'vue-router'
import HistoryPopup from './HistoryPopup.vue'

let app: App
let request: MockInstance<typeof ClusterSocket.request>
beforeEach(() => void (request = vi.spyOn(ClusterSocket, 'request')))
afterEach(() => {
  app.unmount()
  document.body.innerHTML = ''
})

async function open(address: string) {
  ClusterRest.customHost = 'h'
  const routes = [
    { path: '/:host/history/:guid/:type', component: {} },
    { path: '/:any(.*)*', component: {} },
  ]
  const router = createRouter({ history: createMemoryHistory(), routes })
  await router.push(address)
  app = createApp(HistoryPopup)
  app.use(router)
  app.mount(document.body.appendChild(document.createElement('div')))
  return router
}
const sees = (text: string) => vi.waitFor(() => expect(document.body.textContent).toContain(text))

test('a history that cannot be read is no empty one, and can be asked for again', async () => {
  request.mockRejectedValueOnce(new Error('INTERNAL_ERROR'))
  await open('/h/history/b1/action')
  await sees('The history could not be read')
  expect(document.body.textContent).not.toContain('No history yet')
  const change = { action_guid: 'b1', type: 'changed_value', current_value: '"spring"' }
  request.mockResolvedValueOnce([
    { blueprint_guid: 'bp', noticeable_changes: [{ ...change, action_guid: '123456789' }, change] },
  ])
  document.querySelector('button')!.click()
  await sees('spring')
  expect([...document.querySelectorAll('tbody a')].map((link) => link.getAttribute('href'))).toEqual([
    '/h/blueprints/view/bp?a=b1',
  ])
})

test('another block takes the place of the first at once; what is neither block nor blueprint is not asked for', async () => {
  const changes = (text: string) => [
    { noticeable_changes: [{ action_guid: text, type: 'changed_value', current_value: text }] },
  ]
  let answerLate: (saves: unknown) => void = () => {}
  request.mockReturnValueOnce(new Promise((resolve) => (answerLate = resolve)))
  const router = await open('/h/history/early/action')
  eventhub.emit('connection:state', 'closed')
  await sees('No connection')
  eventhub.emit('connection:state', 'open')
  request.mockResolvedValueOnce(changes('second'))
  await router.push('/h/history/second/action')
  await sees('second')
  answerLate(changes('early'))
  await new Promise((resolve) => setTimeout(resolve))
  expect(document.body.textContent).toContain('second')
  await router.push('/h/history/second/other')
  await sees('No history yet')
  expect(request).toHaveBeenCalledTimes(2)
})

test('a long history says that it goes further back', async () => {
  const save = { blueprint_guid: 'bp', noticeable_changes: [{ action_guid: 'b1', type: 'changed_value' }] }
  request.mockResolvedValueOnce(Array.from({ length: 99 }, () => save))
  const router = await open('/h/history/b1/action')
  await sees('changed_value')
  expect(document.body.textContent).not.toContain('newest 100 saves')
  request.mockResolvedValueOnce(Array.from({ length: 100 }, () => save))
  await router.push('/h/history/b1/blueprint')
  await sees('newest 100 saves')
})
