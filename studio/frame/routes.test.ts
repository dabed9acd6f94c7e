// @vitest-environment happy-dom
import { createMemoryHistory } from 'vue-router'
import { describe, expect, it } from 'vitest'
import { createStudioRouter } from './router'

const router = createStudioRouter({}, createMemoryHistory())
const pathOf = (address: string) => router.resolve(address).matched.at(-1)?.path

describe('routes', () => {
  it('reaches every address: no pattern hides another', () => {
    for (const { path } of router.getRoutes()) {
      const address = path.replace(':pathMatch(.*)*', 'no/such/page').replace(/:(\w+)\??/g, 'some-$1')
      expect(pathOf(address), address).toBe(path)
    }
  })

  it.each([
    ['/', '/'],
    ['/brightmoor.example', '/:host/'],
    ['/Brightmoor.Example/HOME', '/:host/home'],
    ['/a/blueprints', '/:host/blueprints/:guid?'],
    ['/a/translations/create', '/:host/translations/create/'],
    ['/a/templates/create', '/:host/templates/create'],
    ['/a/queue/overview', '/:host/queue/overview'],
    ['/a/domains/edit/entity/templates', '/:host/domains/edit/entity/templates'],
    ['/a/access_token/x%2Fy', '/:host/access_token/:token'],
    ['/a/blueprints/view/b/c', '/:host/:pathMatch(.*)*'],
  ])('%s is %s', (address, path) => {
    expect(pathOf(address)).toBe(path)
  })

  it('keeps the host as it was typed', () => {
    expect(router.resolve('/Brightmoor.Example/HOME').params.host).toBe('Brightmoor.Example')
  })

  it('sends old addresses on, with their id encoded again', async () => {
    await router.push('/a/devices/home/front%20door%2F1?tab=log')
    expect(router.currentRoute.value.fullPath).toBe('/a/home-automation/devices/front%20door%2F1?tab=log')
  })
})
