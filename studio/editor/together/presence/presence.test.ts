// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createApp, nextTick } from 'vue'
import { block } from '../../ground/test-blocks'
import type { ActionRecord } from '../../model/records'
import { EDITOR } from '../../use-editor'
import LivePointers from './LivePointers.vue'
import { openCluster, type TestWindow } from './test-windows'
import { getUserColorByGuid } from './user-color'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

const pass = (seconds: number) => vi.advanceTimersByTimeAsync(seconds * 1000)

test('each user has a colour, also the one whose number has no positive counterpart', () => {
  const palette = ['a', 'b', 'c']
  // The hashes of these guids are 97 and -2147483648.
  expect(['a', 'polygenelubricants'].map((guid) => getUserColorByGuid(guid, palette))).toEqual(['b', 'c'])
})

test('who is alone tells nobody where the pointer is', async () => {
  const { openWindow, calls } = openCluster()
  const one = openWindow('one')
  await pass(1)
  one.point(1, 2)
  expect(calls).toEqual(['one join', 'one user-position-update', 'one list'])
  const two = openWindow('two')
  await pass(1)
  one.point(3, 4)
  expect([one.people(), two.people()]).toEqual([
    ['one', 'two'],
    ['one', 'two'],
  ])
  expect(two.presence.pointers.marks.has(one.id())).toBe(true)
})

test('a colleague sees the pointer that draws a wire move in the same frame as the wire', async () => {
  vi.stubGlobal('Path2D', String)
  const action = block('a')
  const { openWindow, calls } = openCluster([action])
  const [one, two] = [openWindow('one'), openWindow('two')]
  await pass(1)
  const pointer = document.createElement('i')
  two.presence.pointers.attach(one.id(), pointer)
  one.point(1, 1)
  await pass(0.03)
  one.dragged.value = { action, method: 'out', pin: { id: 'x', type: 'flow' } }
  calls.length = 0
  for (const x of [20, 30, 40]) {
    one.point(x, 50)
    await pass(0.05)
    const told = calls.splice(0)
    expect([told, pointer.style.translate]).toEqual([['one user-position-update', 'one draggingline'], `${x}px 50px`])
  }
})

test('who is renamed hears of it within half a minute', async () => {
  const { openWindow } = openCluster()
  const [one, two] = [openWindow('one'), openWindow('two')]
  await pass(1)
  one.rename('first')
  await pass(30)
  expect([one.names.at(-1), two.names.at(-1)]).toEqual(['first', 'two'])
})

test.each<[how: string, comeBack: (one: TestWindow) => void]>([
  ['by pointer', ({ point }) => point(5, 5)],
  ['by a key', () => window.dispatchEvent(new Event('keydown'))],
  ['before an edit is written, whoever made it', ({ write }) => write()],
])('whoever goes away leaves after half a minute, says nothing more, and is back at once: %s', async (_, comeBack) => {
  const { openWindow, calls } = openCluster()
  const [one, two] = [openWindow('one'), openWindow('two')]
  await pass(1)
  const stay = setInterval(() => two.point(0, 0), 5000)
  await pass(115)
  expect([two.people(), calls.filter((call) => call === 'one leave').length]).toEqual([['two'], 1])
  calls.length = 0
  await pass(60)
  expect([calls.filter((call) => call.startsWith('one')), two.people()]).toEqual([[], ['two']])
  comeBack(one)
  expect(calls).toContain('one join')
  await pass(1)
  expect([one.people(), two.people()]).toEqual([
    ['one', 'two'],
    ['one', 'two'],
  ])
  one.presence.dispose()
  await pass(60)
  expect([two.people(), calls.at(-1)?.startsWith('two')]).toEqual([['two'], true])
  clearInterval(stay)
})

test('a lost connection leaves no ghost: neither with the others nor, under its old name, in the window itself', async () => {
  const { openWindow } = openCluster([block('a')])
  const [one, two] = [openWindow('one'), openWindow('two')]
  await pass(1)
  const stay = setInterval(() => [one, two].forEach(({ point }) => point(0, 0)), 5000)
  one.point(1, 1)
  one.tell('flow', { x: 1, y: 2, search: 'mail' })
  one.tell('user-typing', { guid: 'a', value: 'half a' })
  expect(two.presence.typedInto('a')).toBe('half a')
  const lost = one.id()
  one.lose()
  await pass(45)
  // The cluster still lists the lost window, and is asked every half minute.
  expect([two.people(), two.presence.typedInto('a'), two.presence.pointers.marks.has(lost)]).toEqual([
    ['two'],
    undefined,
    false,
  ])
  one.connect()
  await pass(45)
  expect([one.people(), two.people()]).toEqual([
    ['one', 'two'],
    ['one', 'two'],
  ])
  // Both lose their connection at once, so neither hears that the other's old one is gone.
  for (const { lose } of [one, two]) lose({ isNoticed: true })
  for (const { connect } of [one, two]) connect()
  await pass(1)
  expect([one.people(), two.people()]).toEqual([
    ['one', 'two'],
    ['one', 'two'],
  ])
  clearInterval(stay)
})

test.each<[what: string, end: (one: TestWindow, before: ActionRecord) => unknown]>([
  ['is undone before it was written', ({ blocks }, before) => blocks.put([before])],
  ['the cluster refuses', ({ validation }) => validation.held.add('a')],
])('a text that %s disappears for the others, too', async (_, end) => {
  const before = block('a', { value: 'stored' })
  const { openWindow } = openCluster([before])
  const [one, two] = [openWindow('one'), openWindow('two')]
  await pass(1)
  document.body.innerHTML = '<textarea id="input-a">typed</textarea>'
  document.querySelector('textarea')!.dispatchEvent(new Event('input', { bubbles: true }))
  expect(two.presence.typedInto('a')).toBe('typed')
  one.stored.set('a', before)
  one.blocks.put([{ ...before, value: 'typed' }])
  end(one, before)
  await nextTick()
  expect(two.presence.typedInto('a')).toBeUndefined()
})

test('what a colleague types stands beside their pointer, but not over the past', async () => {
  const { openWindow } = openCluster([block('a')])
  const [one, two] = [openWindow('one'), openWindow('two')]
  await pass(1)
  one.point(1, 1)
  const place = document.createElement('div')
  createApp(LivePointers)
    .provide(EDITOR, two as never)
    .mount(place)
  one.tell('user-typing', { guid: 'a', value: 'half a' })
  await nextTick()
  expect(place.textContent).toContain('half a')
  two.state.isPast = true
  await nextTick()
  expect(place.textContent).toBe('ONE')
})

test('what another window says changes no record, whatever it names', async () => {
  const before = block('a', { value: 'stored' })
  const { openWindow } = openCluster([before])
  const [one, two] = [openWindow('one'), openWindow('two')]
  await pass(1)
  for (const set_in_field of ['value', '_meta', '__proto__', 'type'])
    for (const guid of ['a', '__proto__', 'constructor'])
      two.tell('user-typing', { guid, set_in_field, value: 'theirs' })
  expect([one.blocks.records.get('a'), one.presence.typedInto('a')]).toEqual([before, 'theirs'])
  expect(['__proto__', 'constructor'].map(one.presence.typedInto)).toEqual([undefined, undefined])
  expect(Object.keys(Object.prototype)).toEqual([])
  // Somebody edits another field of the block meanwhile.
  one.blocks.put([{ ...before, description: 'new' }])
  expect(one.presence.typedInto('a')).toBe('theirs')
  // The finished text replaces the one that is being typed.
  one.blocks.put([{ ...before, value: 'finished' }])
  expect(one.presence.typedInto('a')).toBeUndefined()
  // So does an edit from here that counts more: the finished text doesn't come to the canvas.
  two.tell('user-typing', { guid: 'a', value: 'late' })
  one.stored.set('a', { ...before, value: 'late' })
  one.blocks.put([{ ...before, value: 'finished' }])
  expect(one.presence.typedInto('a')).toBeUndefined()
  // With a slow cluster a part of the typing may arrive after the finished text.
  two.tell('user-typing', { guid: 'a', value: 'finish' })
  await pass(20)
  expect(one.presence.typedInto('a')).toBeUndefined()
})

test('two markers make one sound, and each is gone after 15 seconds', async () => {
  const sounds: string[] = []
  vi.stubGlobal(
    'Audio',
    class {
      currentTime = 0
      play = async () => void sounds.push('play')
      pause = () => sounds.push('pause')
    },
  )
  const { openWindow } = openCluster()
  const one = openWindow('one')
  await pass(1)
  one.presence.addMarker({ x: 7, y: 8 })
  await pass(5)
  one.presence.addMarker({ x: 7, y: 8 })
  expect(one.presence.markers.value.map(({ x, y, username }) => [x, y, username])).toEqual([
    [7, 8, 'one'],
    [7, 8, 'one'],
  ])
  await pass(11)
  expect([one.presence.markers.value.length, sounds.length, sounds.at(-1)]).toEqual([1, 8, 'pause'])
  await pass(5)
  expect(one.presence.markers.value).toEqual([])
})
