import { AGENT_ACCESS_OFF } from '#libs/bridge'
import type { MenuItem } from '#runtime/types'
import { expect, test, vi } from 'vitest'
import { recordingLog } from '../../lib/test-tools'
import { createIndicator } from './indicator'

const on = { ...AGENT_ACCESS_OFF, running: true, port: 7000, clusters: ['a.test'] }

test('an icon stands there exactly while agents can come in', async () => {
  const standing = new Map<string, MenuItem[]>()
  const trays = {
    create: async ({ tooltip }: { tooltip: string }) => ({
      setMenu: (items: MenuItem[]) => void standing.set(tooltip, items),
      destroy: () => void standing.delete(tooltip),
    }),
  }
  const actions = { showAudit: vi.fn(), disable: vi.fn() }
  const indicator = createIndicator({ trays, icon: 'icon.png', log: recordingLog() })
  const words = (shared: string) => `Kelm Studio is accepting agent connections on 127.0.0.1:7000 (${shared})`

  await indicator.update(AGENT_ACCESS_OFF, actions)
  expect(standing.size).toBe(0)
  await indicator.update(on, actions)
  await indicator.update({ ...on, clusters: [] }, actions)
  expect([...standing.keys()]).toEqual([words('0 clusters shared')])
  standing.get(words('0 clusters shared'))!.find(({ label }) => label === 'Stop Accepting Connections')!.click!()
  expect(actions.disable).toHaveBeenCalledOnce()

  // Switched off before the icon appeared.
  const late = indicator.update(on, actions)
  await indicator.update(AGENT_ACCESS_OFF, actions)
  await late
  expect(standing.size).toBe(0)
})

test('a desktop without a place for it costs a warning', async () => {
  const log = recordingLog()
  const trays = { create: () => Promise.reject(new Error('no panel')) }
  const indicator = createIndicator({ trays, icon: 'icon.png', log })
  await indicator.update(on, { showAudit() {}, disable() {} })
  indicator.destroy()
  expect(log.lines).toEqual(['warn: could not show the external agent indicator: no panel'])
})
