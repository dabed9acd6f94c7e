import { expect, it } from 'vitest'
import { labelsOf } from './block-names'
import type { DrawnBlock } from './scene'

const flow = { type: 'flow' }
const block = (x: number, y: number, title: string, { isStart = false, settings = [] as object[] } = {}): DrawnBlock =>
  ({
    x,
    y,
    record: { type: 'x' },
    shape: { title, settings, in: isStart ? [] : [flow], out: [flow], width: 200, height: 150 },
  }) as unknown as DrawnBlock

const widthOf = (text: string) => text.length * 6
const shown = (blocks: DrawnBlock[], zoom: number) =>
  labelsOf(blocks, zoom, widthOf).map(({ text, left, right }) => `${text} ${Math.round(right - left)}`)

it('cuts a name where the next block begins, and lets the start of a flow reach over its neighbours', () => {
  const row = [block(0, 0, 'Create document'), block(250, 0, 'Run function'), block(500, 0, 'Log')]
  expect(shown(row, 0.3)).toEqual(['Create document 73', 'Run function 73', 'Log 26'])
  expect(shown(row, 0.1)).toEqual(['Log 26'])
  expect(shown([block(0, 0, 'POST endpoint', { isStart: true }), ...row.slice(1)], 0.1)).toEqual(['POST endpoint 86'])
})

it('the start of a flow leaves the next block its name where there is room for two', () => {
  const start = block(0, 0, 'POST endpoint', { isStart: true })
  const row = [start, block(250, 0, 'Run function'), block(500, 0, 'Log')]
  expect(shown(row, 0.24)).toEqual(['POST endpoint 58', 'Run function 58', 'Log 26'])
  // The next block has no room for its name either way.
  const crowded = [start, block(250, 0, 'Run function'), block(350, 0, 'Log')]
  expect(shown(crowded, 0.24)).toEqual(['POST endpoint 82', 'Log 26'])
})
