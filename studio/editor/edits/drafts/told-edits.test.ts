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
  mine!.noteConnection(true)
  await mine!.catchUp()
  expect(mine!.isNewer(noted('first'), UNHEARD, 'note', 'second')).toBe(true)
})

test('when the connection is lost again while the others are asked, the next one asks for all that time', async () => {
  const { open, away } = setUp()
  const [ines, mine] = ['ines', 'mine'].map(open)
  mine!.noteJoined('ines')
  mine!.noteConnection(false)
  away.add('mine')
  ines!.tell([{ base: noted('first'), copy: noted('second') }])
  ines!.noteAccepted('a')
  await vi.advanceTimersByTimeAsync(5000)
  mine!.noteConnection(true)
  const asked = expect(mine!.catchUp()).rejects.toThrow()
  await vi.advanceTimersByTimeAsync(100)
  mine!.noteConnection(false)
  await asked
  away.delete('mine')
  mine!.noteConnection(true)
  await mine!.catchUp()
  expect(mine!.isNewer(noted('first'), UNHEARD, 'note', 'second')).toBe(false)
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
  const comeBack = (name: string, window: typeof tomas) => {
    away.delete(name)
    window!.noteConnection(true)
    return window!.catchUp()
  }
  await comeBack('tomas', tomas)
  away.add('ines')
  await comeBack('mine', mine)
  expect(mine!.isNewer(noted('first'), UNHEARD, 'note', 'second')).toBe(false)
})
