import { beforeEach, expect, it } from 'vitest'
import { createLiveTail, type LiveTail } from './live-tail'
import type { LogStreamOptions } from './log-stream-api'

let frames: (() => void)[]
let opened: (LogStreamOptions & { isStopped?: boolean })[]
let live: LiveTail

const stream = () => opened.at(-1)!
const frame = () => frames.splice(0).forEach((draw) => draw())
function shown(): string[] {
  frame()
  return live.shown.value.groups.flatMap(({ entries }) => entries.map(({ message }) => message))
}
const say = (...messages: string[]) => messages.forEach((message) => stream().onLog!({ message }))

beforeEach(() => {
  frames = []
  opened = []
  live = createLiveTail({
    open(options) {
      const own: (typeof opened)[number] = { ...options }
      return { start: () => void opened.push(own), stop: () => void (own.isStopped = true) }
    },
    nextFrame: (draw) => frames.push(draw),
  })
  live.start()
})

it('draws once a frame, and never holds more than 2000 entries', () => {
  for (let line = 1; line <= 2150; line++) say(`${line}`)
  expect([frames.length, live.shown.value.lineCount]).toEqual([1, 0])
  const messages = shown()
  expect([messages.length, messages[0], messages.at(-1), live.shown.value.lineCount]).toEqual([
    2000,
    '151',
    '2150',
    2150,
  ])
  // Groups that haven't changed aren't drawn again.
  const before = new Set(live.shown.value.groups)
  say('next')
  frame()
  expect(live.shown.value.groups.filter((group) => !before.has(group)).length).toBe(2)
})

it('lines that come during a pause are left out, what happens to the connection is not', () => {
  say('one')
  live.pause(true)
  say('two')
  stream().onStatus!({ status: 'connected', gapSeconds: 1 })
  stream().onStatus!({ status: 'connected', gapSeconds: 12 })
  live.pause(false)
  say('three')
  expect(shown()).toEqual(['one', 'reconnected — 12s gap', 'three'])
  expect([live.shown.value.lineCount, live.tail.gapSeconds]).toEqual([2, 12])
  live.clear()
  expect([shown(), live.shown.value.lineCount]).toEqual([[], 2])
})

it('every other choice opens another stream and closes the one before', () => {
  say('one')
  live.filter({ labels: ['HTTP'] })
  live.filter({ otherLabels: ' foo , ,bar' })
  expect(stream()).toMatchObject({ level: 'debug', scope: 'HTTP,foo,bar', node: 'self' })
  expect(shown()).toEqual(['one'])
  live.selectNode('*')
  live.selectNode('*')
  expect([shown(), stream().node]).toEqual([['switched to all nodes'], '*'])
  live.stop()
  expect(opened.map(({ isStopped }) => isStopped)).toEqual([true, true, true, true])
})

it('goes back to the current node when the cluster shows no other', () => {
  live.selectNode('node-2')
  stream().onStatus!({ status: 'cluster_unavailable' })
  expect(live.tail).toMatchObject({ node: 'self', isSelfOnly: true })
  expect([shown(), opened.length]).toEqual([['switched to current node'], 3])
  stream().onStatus!({ status: 'cluster_unavailable' })
  expect(opened.length).toBe(3)
})

it('a choice that is told after the end opens no new stream', () => {
  live.stop()
  live.filter({ otherLabels: 'auth' })
  live.selectNode('node-2')
  expect([opened.length, stream().isStopped]).toEqual([1, true])
})
