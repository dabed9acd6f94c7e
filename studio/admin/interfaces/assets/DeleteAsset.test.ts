// @vitest-environment happy-dom
import { ClusterSocket } from '#core/cluster/cluster-socket'
import { expect, test, vi } from 'vitest'
import { createApp } from 'vue'
import { readAsset } from './asset'
import DeleteAsset from './DeleteAsset.vue'

const settle = () => new Promise((resolve) => setTimeout(resolve))
const asset = readAsset({ _meta: { guid: 'a1' }, name: 'prices.csv', path: '/public/prices.csv', type: 'text/csv' })

function open() {
  const request = vi.spyOn(ClusterSocket, 'request')
  const [deleted, onClose] = [vi.fn(), vi.fn()]
  const app = createApp(DeleteAsset, { asset, host: 'shop.example', deleted, onClose })
  const page = document.createElement('div')
  app.mount(page)
  const press = () => (page.querySelector('.btn-danger') as HTMLElement).click()
  return { app, deleted, onClose, page, press, request }
}

test('stays open with the reason until the asset is gone, also by the hand of a colleague', async () => {
  const { app, deleted, onClose, page, press, request } = open()
  request.mockRejectedValueOnce(new Error('INSUFFICIENT_PERMISSIONS'))
  press()
  await settle()
  expect(page.querySelector('[role=alert]')!.textContent).toContain('Error deleting asset: INSUFFICIENT_PERMISSIONS')
  expect([deleted.mock.calls, onClose.mock.calls]).toEqual([[], []])

  request.mockRejectedValueOnce(new Error('DOCUMENT_NOT_FOUND'))
  press()
  await settle()
  expect([deleted.mock.calls, onClose.mock.calls]).toEqual([[['a1']], [[]]])
  app.unmount()
})

test('takes the asset out of the list when the dialog was closed before the answer', async () => {
  const { app, deleted, press, request } = open()
  let answer!: (value: object) => void
  request.mockReturnValueOnce(new Promise((resolve) => (answer = resolve)))
  press()
  app.unmount()
  answer({})
  await settle()
  expect(deleted).toHaveBeenCalledWith('a1')
})
