import type { MenuActionName } from '#libs/records'
import { expect, test } from 'vitest'
import { createFakeRuntime } from '../../lib/runtime-fake'
import { createPageActions } from './page-actions'

test.each<[front: 'own' | 'all' | 'none', MenuActionName, heard: 'own' | 'other' | null]>([
  ['own', 'find', 'own'],
  ['none', 'find', 'other'],
  ['all', 'settings', 'own'],
  ['all', 'tidy', null],
])('with the window "%s" in front "%s" goes to "%s"', (front, action, heard) => {
  const { runtime } = createFakeRuntime()
  const open = () => runtime.windows.create({ bridge: 'studio' })
  const [own, other, all] = [open(), open(), open()]
  const told: unknown[] = []
  const send = createPageActions({
    windows: { focused: () => ({ own, all, none: null })[front] },
    manager: {
      getMainWindow: () => other,
      openCluster: (host) => (host === 'a.example' ? own : null),
      whenLoaded: (_, act) => act(),
    },
    assistant: { current: () => all, cluster: () => 'a.example' },
    bridge: { push: (...[page]) => told.push(page) > 0 },
  })
  send(action)
  expect(told).toEqual(heard ? [{ own, other }[heard].page] : [])
})
