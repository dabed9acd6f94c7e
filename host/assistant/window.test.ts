import type { Banner, Page } from '#runtime/types'
import { expect, test } from 'vitest'
import { createFakeRuntime } from '../lib/runtime-fake'
import { openBridge, recordingLog } from '../lib/test-tools'
import { nudgeFor, registerAssistantWindow } from './window'

test.each([
  ['the cluster’s own window', 'own', ['own']],
  ['the window for all clusters', 'assistant', ['all']],
  ['a message box', '', ['own']],
])('a notification leads to %s if the question waits there', (_name, asked, shown) => {
  const { runtime } = createFakeRuntime()
  const win = runtime.windows.create({ bridge: 'studio' })
  const [own, inAll] = [win.page, runtime.views.create({ bridge: 'studio', store: 'a.example' }).page]
  const led: string[] = []
  let click = () => {}
  const nudge = nudgeFor({
    notifications: {
      show(banner): Banner {
        click = banner.click!
        return { close() {} }
      },
    },
    windows: { ...runtime.windows, focused: () => null },
    window: { current: () => win, open: () => void led.push('all'), switchTo: () => true, ready: () => true },
    manager: { focusCluster: () => (led.push('own'), win), windowFor: () => win },
    registry: { list: () => [] } as unknown as Parameters<typeof nudgeFor>[0]['registry'],
    pages: {
      all: () => [own, inAll],
      recordOf: (page: Page) => ({ kind: page === inAll ? 'assistant' : 'studio', cluster: 'a.example' }),
    },
    isOver: (page, question) => question === 'q' && page === { own, assistant: inAll }[asked],
    log: recordingLog(),
  })
  nudge.offer('a.example', { id: 'q', kind: 'plan' })
  click()
  expect(led).toEqual(shown)
})

test('clusters keep their places while the window is open, whichever is used', async () => {
  const { runtime } = createFakeRuntime()
  let win = runtime.windows.create({})
  let lastUsed = ['test.example', 'live.example']
  const { bridge, ask } = openBridge()
  registerAssistantWindow(bridge, {
    window: { current: () => win, open: () => {}, switchTo: () => true, ready: () => true },
    registry: { list: () => lastUsed.map((host) => ({ host, lastSeen: 0 })) } as never,
    vault: { list: () => [] } as never,
    list: () => [],
  })
  const hosts = async () => ((await ask('assistantOverview')) as { host: string }[]).map(({ host }) => host)
  expect(await hosts()).toEqual(['test.example', 'live.example'])
  lastUsed = ['new.example', 'live.example', 'test.example']
  expect(await hosts()).toEqual(['test.example', 'live.example', 'new.example'])
  win = runtime.windows.create({})
  expect(await hosts()).toEqual(lastUsed)
})
