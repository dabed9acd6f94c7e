import { expect, it } from 'vitest'
import { createBlockNames, labelsOf } from './block-names'
import { titlesOf } from './frame-titles'
import { BODY, TITLE } from './paint-blocks'
import type { DrawnBlock } from './scene'

const flow = { type: 'flow' }
let order = 0
const block = (x: number, y: number, title: string, { isStart = false, settings = [] as object[] } = {}): DrawnBlock =>
  ({
    x,
    y,
    order: order++,
    record: { type: 'x' },
    shape: { fromAfar: { name: title }, settings, in: isStart ? [] : [flow], out: [flow], width: 200, height: 150 },
  }) as unknown as DrawnBlock

const widthOf = (text: string) => text.length * 6
const shown = (blocks: DrawnBlock[], zoom: number) =>
  labelsOf(blocks, zoom, widthOf).map(({ text, left, right }) => `${text} ${Math.round(right - left)}`)

// Names without a blank, so that none is broken into two lines.
const start = block(0, 0, 'POST-endpoint', { isStart: true })
const row = [block(0, 0, 'Create-document'), block(250, 0, 'Run-function'), block(500, 0, 'Log')]

it('cuts a name where the next block begins, and lets the start of a flow reach over its neighbours', () => {
  expect(shown(row, 0.3)).toEqual(['Create-document 73', 'Run-function 73', 'Log 26'])
  expect(shown(row, 0.13)).toEqual(['Log 26'])
  expect(shown([start, ...row.slice(1)], 0.1)).toEqual(['POST-endpoint 86'])
})

it('a name begins where that of the flow’s start ends, or a line below', () => {
  const next = (zoom: number) =>
    labelsOf([start, ...row.slice(1)], zoom, widthOf).map(({ text, left, top }) => [text, Math.round(left), top])
  expect(next(0.3)).toEqual([
    ['POST-endpoint', 0, 0],
    ['Run-function', 88, 0],
    ['Log', 150, 0],
  ])
  expect(next(0.24)).toEqual([
    ['POST-endpoint', 0, 0],
    ['Run-function', 60, 15],
    ['Log', 120, 0],
  ])
})

it('comes to where the element has its title before that takes over', () => {
  const [name] = labelsOf([block(0, 0, 'Log')], 0.4999, widthOf)
  expect(name!.bottom - 13 / 2).toBeCloseTo(TITLE.middle * 0.5, 1)
})

it('at the edge of its frame a name begins further left, or is cut where another one stands', () => {
  const frame = { x: -50, y: -50, shape: { width: 800, height: 400 }, record: { type: 'group' } } as DrawnBlock
  const names = (blocks: DrawnBlock[]) =>
    labelsOf(blocks, 0.2, widthOf, [frame]).map(({ text, left, right }) => [text, Math.round(left), Math.round(right)])
  expect(names([block(540, 0, 'Create-document')])).toEqual([['Create-document', 52, 150]])
  expect(names([block(250, 0, 'Run-function'), block(540, 0, 'Create-document')])).toEqual([
    ['Run-function', 50, 106],
    ['Create-document', 108, 150],
  ])
  expect(names([block(540, 0, 'Document-of-a-customer-removed')])).toEqual([
    ['Document-of-a-customer-removed', -10, 150],
  ])
  const higher = block(250, -120, 'Log')
  expect(names([higher, block(540, 0, 'Create-document')])).toContainEqual(['Create-document', 108, 150])
})

it('notes that a frame’s title covers have their names above it, each whole, and are painted there', () => {
  const record = { type: 'group', name: 'Take in an order' }
  const frame = { x: 0, y: 0, shape: { width: 2000, height: 900 }, record } as unknown as DrawnBlock
  const notes = [block(0, -184, 'Every quarter of an hour'), block(600, -184, 'Four requests an hour are allowed')]
  for (const note of notes) Object.assign(note, { record: { type: 'comment_block' } })
  for (const zoom of [0.08, 0.13, 0.15]) {
    const title = titlesOf([frame], zoom)[0]!.box.top * zoom
    const names = labelsOf(notes, zoom, widthOf, [frame])
    const cut = names.filter(({ text, left, right }) => right - left < widthOf(text) + 8)
    expect([names.length, cut, names[0]!.bottom <= title]).toEqual([2, [], true])
    const { above, height } = paintNames([frame, ...notes], zoom).names.cardSize(notes[0]!)
    expect((above! + height) * zoom).toBeCloseTo(13)
  }
})

it('a name that begins left of its block at a frame’s edge lies within the card, and so within its outline', () => {
  const frame = { x: -50, y: -50, shape: { width: 800, height: 400 }, record: { type: 'group' } } as DrawnBlock
  const last = block(540, 0, 'Create-document')
  const [name] = labelsOf([last], 0.2, widthOf, [frame])
  const { before, width } = paintNames([frame, last], 0.2).names.cardSize(last)
  expect([(last.x - before!) * 0.2, (last.x + width) * 0.2]).toEqual([name!.left, name!.right])
})

it('lines of one name begin below each other, also where only one of them has another name in front', () => {
  const first = block(0, 0, 'GET', { isStart: true, settings: [{ text: 'prices/of-season' }] })
  const next = block(400, 0, 'Run', { settings: [{ text: 'round_price' }] })
  const lefts = labelsOf([first, next], 0.2, widthOf).flatMap(({ block, left }) => (block === next ? left : []))
  expect(lefts).toEqual([106, 106])
})

it('the start of a flow keeps a short name beside the next block, however long the value below it is', () => {
  const modal = block(0, 0, 'Modal', { isStart: true, settings: [{ text: 'club-terms' }] })
  expect(shown([modal, block(384, 0, 'Show-page')], 0.08)).toEqual(['Modal 38'])
})

it('the value of a low block reaches out of it, but not over another block, nor out of the frame', () => {
  const storage = block(0, 0, 'Storage', { settings: [{ text: 'orders' }] })
  const frame = { x: -50, y: -50, shape: { width: 800, height: 230 }, record: { type: 'group' } } as DrawnBlock
  const texts = (blocks: DrawnBlock[], frames: DrawnBlock[] = []) =>
    labelsOf(blocks, 0.13, widthOf, frames).map(({ text }) => text)
  expect(texts([storage])).toEqual(['Storage', 'orders'])
  expect(texts([storage, block(0, 180, 'Log')])).toEqual(['Storage', 'Log'])
  expect(texts([storage], [frame])).toEqual(['Storage'])
})

it('no name covers a block that lies over all others, which keeps its own with what was chosen in it', () => {
  const over = block(100, 0, 'Storage', { settings: [{ text: 'orders' }] })
  const names = labelsOf([start, over, block(120, 20, 'Log')], 0.3, widthOf, [], [over])
  expect(names.map(({ text, left }) => [text, left])).toEqual([
    ['Storage', 30],
    ['orders', 30],
    ['Log', 92],
  ])
})

it('far out too what is selected tells its name, up to the next that is selected', () => {
  const texts = (over: DrawnBlock[]) => labelsOf(row, 0.13, widthOf, [], over).map(({ text }) => text)
  expect(texts([])).toEqual(['Log'])
  expect(texts([row[1]!])).toEqual(['Run-function'])
  expect(texts([row[0]!, row[2]!])).toEqual(['Create-document', 'Log'])
})

it('all that a selected block says lies within its outline, and nothing else does', () => {
  const page = block(0, 0, 'UI page', { isStart: true, settings: [{ text: 'portal/profile' }] })
  const neighbours = [block(250, 0, 'Show-page'), block(250, 20, 'GET', { isStart: true })]
  const cases: [selected: DrawnBlock, zoom: number][] = [
    [page, 0.15],
    [page, 0.3],
    [block(0, 0, 'Translated text'), 0.15],
    [block(0, 0, 'Parameter-of-a-request'), 0.15],
  ]
  for (const [selected, zoom] of cases) {
    const blocks = [selected, ...neighbours]
    const { names, arrowed } = paintNames(blocks, zoom, [selected])
    const { width, height } = names.cardSize(selected)
    const isWithin = ({ left, top }: { left: number; top: number }) => left < width * zoom && top < height * zoom
    const labels = labelsOf(blocks, zoom, widthOf, [], [selected])
    const own = labels.filter(({ block }) => block === selected)
    expect(Math.max(...own.map(({ text, left }) => left + widthOf(text)))).toBeLessThan(width * zoom)
    expect(labels.filter(isWithin)).toEqual(own)
    expect(arrowed.filter((x) => x > 0 && x < width * zoom)).toEqual([])
  }
})

it('the name of a flow’s start ends before a block that was refused, where that has a name too', () => {
  const refused = block(250, 0, 'Log')
  Object.assign(refused.shape, { invalid: true })
  expect(shown([start, refused], 0.2)).toEqual(['POST-endpoint 48', 'Log 26'])
  expect(shown([start, refused], 0.1)).toEqual(['POST-endpoint 86'])
})

it('a note grows with its text until its element comes, and tells where a long one goes on', () => {
  const note = (value: string) => {
    const shape = { valueBox: { field: 'value' } }
    const one = block(0, 0, '')
    return { ...one, record: { type: 'comment_block', value }, shape: { ...one.shape, ...shape } } as never
  }
  const question = note('Should the carrier hear of new orders too?')
  for (const zoom of [0.33, 0.49]) {
    const lines = labelsOf([question], zoom, widthOf)
    expect(lines.map(({ text }) => text)).toEqual(['Should the carrier', 'hear of new orders too?'])
    const ends = lines.map(({ text, left }) => left + widthOf(text))
    expect(Math.max(...ends)).toBeLessThan(paintNames([question], zoom).names.cardSize(question).width * zoom)
    expect(lines.filter(({ text, left, right }) => right - left < widthOf(text))).toEqual([])
  }
  expect(shown([note('Where it goes. '.repeat(9))], 0.4).at(-1)).toContain('…')
})

it('of two blocks that overlap, the upper one has its own name on its head', () => {
  const names = labelsOf([block(100, 0, 'Change-object'), block(40, 20, 'Storage')], 0.3, widthOf)
  expect(names.map(({ text, left, right }) => [text, left, Math.round(right)])).toEqual([
    ['Storage', 12, 62],
    ['Change-object', 74, 160],
  ])
})

it('a name of two words stands on two lines, if these leave the pins free', () => {
  const named = (zoom: number) => shown([block(0, 0, 'Create document')], zoom)
  expect(named(0.5)).toEqual(['Create document 102'])
  expect(named(0.4)).toEqual(['Create 58', 'document 58'])
  expect(named(0.15)).toEqual(['Create document 98'])
  expect(shown([block(0, 0, 'notify_warehouse')], 0.4)).toEqual(['notify_ 64', 'warehouse 64'])
})

it('a block whose title would be cut says what was chosen in it instead', () => {
  const run = block(0, 0, 'Run function', { settings: [{ text: 'reserve_stock' }] })
  const named = (next: number) => labelsOf([run, block(next, 0, 'Log')], 0.2, widthOf).map(({ text }) => text)
  expect(named(600)).toEqual(['Run function', 'reserve_stock', 'Log'])
  expect(named(250)).toEqual(['reserve_', 'stock', 'Log'])
})

it('a start says the constant of its pin, beside the pin where that is drawn', () => {
  const repeat = block(0, 0, 'Repeat', { isStart: true })
  Object.assign(repeat.shape, { in: [{ type: 'value', inline: { value: '15 minutes' } }] })
  const named = (zoom: number) => labelsOf([repeat], zoom, widthOf).map(({ text, left }) => [text, Math.round(left)])
  expect(named(0.2)).toEqual([
    ['Repeat', 0],
    ['15 minutes', 0],
  ])
  expect(named(0.4)).toEqual([
    ['Repeat', 0],
    ['15 minutes', 13],
  ])
})

it('a block is as large as what stands in it, until its pins show where it ends', () => {
  const storage = block(0, 0, 'Storage', { settings: [{ text: 'customers-of-old' }] })
  const sizeIn = (zoom: number) => {
    const { width, height } = paintNames([storage], zoom).names.cardSize(storage)
    return [Math.round(width * zoom), Math.round(height * zoom)]
  }
  expect(sizeIn(0.13)).toEqual([104, 26])
  expect(sizeIn(0.4)).toEqual([80, 60])
})

it('leaves a gap in front of another flow', () => {
  const other = block(250, 0, 'GET-endpoint', { isStart: true })
  expect(shown([start, other], 0.24)).toEqual(['POST-endpoint 50', 'GET-endpoint 80'])
  expect(shown([row[0]!, other], 0.24)).toEqual(['GET-endpoint 80', 'Create-document 50'])
})

function paintNames(blocks: DrawnBlock[], zoom: number, over: DrawnBlock[] = []) {
  const filled: { left: number; right: number; color: unknown }[] = []
  const arrowed: number[] = []
  const brush = {
    save() {},
    scale() {},
    restore() {},
    beginPath() {},
    moveTo() {},
    lineTo: (x: number) => arrowed.push(x),
    fill() {},
    fillText() {},
    fillStyle: '' as unknown,
    measureText: (text: string) => ({ width: widthOf(text) }),
    fillRect: (left: number, _top: number, width: number) =>
      filled.push({ left, right: left + width, color: brush.fillStyle }),
  }
  const names = createBlockNames()
  names.place(brush as never, blocks, zoom, over)
  names.paint(brush as never, zoom, {} as never)
  return { names, filled, arrowed }
}

it('the head of a block whose name had to give way doesn’t join it to the name in front of it', () => {
  const [first, second, between] = paintNames([start, row[1]!], 0.3).filled
  expect(between).toEqual({ left: first!.right, right: second!.left, color: BODY })
})

it('an arrow leads to the start of each flow, and to no other block', () => {
  const other = block(900, 0, 'GET-endpoint', { isStart: true })
  const tips = paintNames([start, ...row.slice(1), other], 0.3).arrowed.filter((_, index) => index % 2 === 0)
  expect(tips).toEqual([-1, 269])
  // Also to one that has no room for its name.
  const next = block(100, 0, 'GET-endpoint', { isStart: true })
  expect(paintNames([start, next], 0.3).arrowed.filter((_, index) => index % 2 === 0)).toEqual([-1, 29])
  const frame = { x: 500, y: -50, shape: { width: 620, height: 400 }, record: { type: 'group' } } as DrawnBlock
  // The name begins at 88, left of its block, so that it ends with the frame.
  expect(paintNames([frame, other], 0.15).arrowed[0]).toBe(87)
})

it('a name is pressed wherever it reaches; below it a block is held by all that is seen of it', () => {
  const [one, next] = [
    { ...start, guid: 'start' },
    { ...row[1]!, guid: 'next' },
  ]
  const pressed = (zoom: number, y: number) => paintNames([one, next], zoom).names.at({ x: 260, y }, zoom, 'next')
  expect([pressed(0.34, 20), pressed(0.34, 140)]).toEqual(['next', null])
  expect([pressed(0.24, 10), pressed(0.24, 90), pressed(0.24, 140)]).toEqual(['start', 'next', 'next'])
  // At this zoom there is no room for both names.
  expect([pressed(0.1, 10), pressed(0.1, 190)]).toEqual(['start', 'next'])
})

it('a card that has grown with its name is held there too, a selected one over its neighbour', () => {
  const [one, next] = [
    { ...block(0, 0, 'Create-document'), guid: 'one' },
    { ...block(250, 0, 'Log'), guid: 'next' },
  ]
  const pressed = (x: number, under: string | null, over: DrawnBlock[] = []) =>
    paintNames([one, next], 0.2, over).names.at({ x, y: 140 }, 0.2, under)
  expect([pressed(190, 'one'), pressed(230, null), pressed(300, 'next')]).toEqual(['one', 'one', 'next'])
  expect(pressed(300, 'next', [one])).toBe('one')
})

it('dragged blocks take their names along, other names end before them, and all find their place once the hand rests', () => {
  const [still, below] = [
    { ...row[0]!, guid: 'still' },
    { ...block(0, 400, 'Run-function'), guid: 'below' },
  ]
  const hand = { ...block(0, 400, 'Storage'), guid: 'hand' }
  const names = createBlockNames()
  const brush = { measureText: (text: string) => ({ width: widthOf(text) }) }
  /** Whose names stand in the middle of the first line, there on the right, and where the hand began. */
  const dragTo = (x: number, y: number) => {
    Object.assign(hand, { x, y })
    names.place(brush as never, [still, below, hand], 0.3, [hand])
    return [100, 210, 320].map((x) => names.at({ x, y: 10 }, 0.3, null)).concat(names.at({ x: 10, y: 410 }, 0.3, null))
  }
  expect(dragTo(0, 400)).toEqual(['still', 'still', 'still', 'hand'])
  expect(dragTo(200, 0).slice(0, 3)).toEqual(['still', 'hand', 'hand'])
  expect(dragTo(90, 0).slice(0, 3)).toEqual(['hand', 'hand', null])
  expect(dragTo(0, 400)).toEqual(['still', 'still', 'still', 'hand'])
  dragTo(900, 0)
  expect(dragTo(900, 0)).toEqual(['still', 'still', 'still', 'below'])
})
