import { expect, test } from 'vitest'
import { recordingLog } from '../../lib/test-tools'
import { createRecents, recentRoute } from './recents'

const summary = (guid: string, title: string) => ({ guid, title, category: '', updated: 0 })

test('lists what was opened last on all clusters; one unreadable cache costs only its own', async () => {
  const opened: Record<string, Record<string, number>> = {
    'a.example': { orders: 5, synced: 0, untitled: 9 },
    'c.example': Object.fromEntries(Array.from({ length: 12 }, (_, i) => [`c${i}`, i + 1])),
  }
  const log = recordingLog()
  const recents = createRecents({
    registry: { list: () => ['a.example', 'b.example', 'c.example'].map((host) => ({ host, lastSeen: 1 })) },
    cache: {
      async entries(host) {
        if (!opened[host]) throw new Error('no access')
        return Object.entries(opened[host]).map(([guid, lastOpened]) => ({ guid, bytes: 1, lastOpened }))
      },
      list: async () => [summary('orders', 'Orders'), summary('untitled', '')],
    },
    log,
  })
  const list = await recents.list()
  expect(list.map(({ title }) => title).join()).toBe('c11,c10,c9,untitled,c8,c7,c6,c5,Orders,c4')
  expect(log.lines).toEqual(['warn: could not read recents for b.example: no access'])
})

test('the route names the cluster in lower case and holds the guid as one segment', () => {
  expect(recentRoute({ host: 'A.example', guid: 'a/b c' })).toBe('/a.example/blueprints/view/a%2Fb%20c')
})
