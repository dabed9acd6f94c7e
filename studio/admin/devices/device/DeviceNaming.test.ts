// @vitest-environment happy-dom
import { questions } from '#core/dialogs/question'
import { expect, test, vi } from 'vitest'
import { createApp, h, reactive } from 'vue'
import { createMemoryHistory, createRouter, RouterView } from 'vue-router'
import { ClusterHome } from '../model/cluster-home'
import { deviceFrom } from '../model/records'
import DeviceNaming from './DeviceNaming.vue'

test('only what was typed replaces a name or room, and not without a question when it is newer', async () => {
  let stored = deviceFrom({ id: 'door', name: 'Dock door', room: 'Dock' })
  const shown = reactive({ ...stored })
  vi.spyOn(ClusterHome, 'device').mockImplementation(async () => stored)
  vi.spyOn(ClusterHome, 'rooms').mockResolvedValue([])
  const rename = vi.spyOn(ClusterHome, 'rename').mockImplementation(async (_, name, room) => {
    stored = { ...stored, name, room }
  })
  const settle = () => new Promise((resolve) => setTimeout(resolve))

  document.body.innerHTML = '<div id="app"></div>'
  const page = { render: () => h(DeviceNaming, { device: shown, isBusy: false }) }
  const router = createRouter({ history: createMemoryHistory(), routes: [{ path: '/', component: page }] })
  await router.push('/')
  const app = createApp(RouterView).use(router)
  app.mount('#app')
  await settle()
  async function save(name: string, text: string): Promise<void> {
    const input = document.querySelector<HTMLInputElement>(`[name=${name}]`)!
    input.value = text
    input.dispatchEvent(new Event('input'))
    await settle()
    document.querySelector('form')!.dispatchEvent(new Event('submit', { cancelable: true }))
    await settle()
  }

  // A colleague has changed the name, and the page has not heard of it.
  stored = { ...stored, name: 'Gate' }
  await save('room', 'Yard')
  expect(rename.mock.calls).toEqual([['door', 'Gate', 'Yard']])
  await vi.waitFor(() => expect(document.querySelector('button')!.textContent).toBe('Saved'), 10_000)

  stored = { ...stored, name: 'North gate' }
  await save('name', 'Door A')
  expect(questions.value[0]!.text).toContain('set Name to "North gate"')
  questions.value[0]!.answer(false)
  await settle()
  expect(rename).toHaveBeenCalledOnce()

  // A newer name that came in during typing isn't replaced unasked either.
  shown.name = 'North gate'
  await save('name', 'Door B')
  expect(questions.value).toHaveLength(1)
  app.unmount()
})
