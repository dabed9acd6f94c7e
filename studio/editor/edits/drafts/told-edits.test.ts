import { beforeEach, expect, test, vi } from 'vitest'
import type { BroadcastMessage } from '#core/cluster/cluster-socket'
import { block } from '../../ground/test-blocks'
import type { ActionRecord } from '../../model/records'
import { createToldEdits, UNHEARD } from './told-edits'

beforeEach(() => void vi.useFakeTimers())

/** Windows that hear each other's messages in one order. */
function setUp() {
  const windows = new Map<string, ReturnType<typeof createToldEdits>>()
  const away = new Set<string>()
  const open = (id: string) => {
    async function request(_method: string, _path: string, { body }: { body: { event: string; message: object } }) {
      const broadcast = { websocket_id: id, message: body.message } as unknown as BroadcastMessage
      for (const [name, { hear, hearAsked, hearAnswer }] of windows) {
        const take = { 'blocks-edited': hear, 'edits-asked': hearAsked, 'edits-told': hearAnswer }[body.event]
        if (!away.has(name)) take?.(broadcast)
      }
    }
    const records = new Map([['a', block('a', { note: 'first' })]])
    const own = createToldEdits({ blocks: { records }, cluster: { websocket_id: id, request }, state: {} } as never)
    windows.set(id, own)
    return own
  }
  return { open, away }
}

const noted = (note: string, more: Partial<ActionRecord> = {}) => block('a', { note, ...more })

test('an older value that somebody goes back to is newer, one that they only had not heard of is not', () => {
  const { open } = setUp()
  const [ines, tomas, mine] = ['ines', 'tomas', 'mine'].map(open)
  ines!.tell([{ base: noted('first'), copy: noted('second') }])
  tomas!.tell([{ base: noted('first'), copy: noted('first', { other: 'his' }) }])
  expect(mine!.isNewer(noted('first', { other: 'his' }), 'tomas', 'note', 'second')).toBe(false)
  ines!.noteAccepted('a')
  ines!.tell([{ base: noted('second'), copy: noted('first') }])
  expect(mine!.isNewer(noted('first'), 'ines', 'note', 'second')).toBe(true)
})

test('what was taken back before the cluster had answered is newer than the write that comes late', () => {
  const { open } = setUp()
  const [ines, mine] = ['ines', 'mine'].map(open)
  ines!.tell([{ base: noted('first'), copy: noted('second') }])
  ines!.tell([{ base: noted('first'), copy: noted('first') }])
  expect(mine!.isNewer(noted('second'), 'ines', 'note', 'first')).toBe(false)
})

test('who had no connection hears from the others what was told meanwhile', async () => {
  const { open, away } = setUp()
  const [ines, mine] = ['ines', 'mine'].map(open)
  ines!.tell([{ base: noted('first'), copy: noted('second') }])
  ines!.noteAccepted('a')
  mine!.noteConnection(false)
  away.add('mine')
  ines!.tell([{ base: noted('second'), copy: noted('first') }])
  expect(mine!.isNewer(noted('first'), UNHEARD, 'note', 'second')).toBeUndefined()
  away.delete('mine')
  await mine!.catchUp()
  expect(mine!.isNewer(noted('first'), UNHEARD, 'note', 'second')).toBe(true)
})

test('who has heard it from the others passes it on', async () => {
  const { open, away } = setUp()
  const [ines, tomas, mine] = ['ines', 'tomas', 'mine'].map(open)
  for (const one of [tomas!, mine!]) one.noteJoined('ines')
  const leave = (name: string, window = tomas!) => (window.noteConnection(false), away.add(name))
  leave('tomas')
  vi.advanceTimersByTime(5000)
  leave('mine', mine)
  ines!.tell([{ base: noted('first'), copy: noted('second') }])
  away.delete('tomas')
  await tomas!.catchUp()
  away.add('ines').delete('mine')
  await mine!.catchUp()
  expect(mine!.isNewer(noted('first'), UNHEARD, 'note', 'second')).toBe(false)
})
