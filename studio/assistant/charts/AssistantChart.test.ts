// @vitest-environment happy-dom
import type { ChartRecord } from '#libs/assistant/charts'
import * as fc from 'fast-check'
import { expect, test, vi } from 'vitest'
import { createApp } from 'vue'
import { exhibits } from '../../../tests/museum/exhibits'
import AssistantChart from './AssistantChart.vue'

vi.stubGlobal(
  'ResizeObserver',
  class {
    constructor(private readonly tell: (entries: { contentRect: { width: number } }[]) => void) {}
    observe() {
      this.tell([{ contentRect: { width: 400 } }])
    }
    disconnect() {}
  },
)

const GONE = 'This chart is no longer kept with the conversation. Ask again to see it.'

async function draw(chart: ChartRecord | null): Promise<string> {
  const box = document.createElement('div')
  const errors: unknown[] = []
  const app = createApp(AssistantChart, { chart, name: 'Orders' })
  app.config.errorHandler = (error) => errors.push(error)
  app.mount(box)
  await Promise.resolve()
  const text = box.textContent
  app.unmount()
  expect(errors).toEqual([])
  return text
}

/** All places in a record, each as the way that leads there. */
const waysIn = (value: unknown): string[][] =>
  typeof value === 'object' && value
    ? Object.entries(value).flatMap(([name, part]) => [[name], ...waysIn(part).map((way) => [name, ...way])])
    : []

test('a chart that is damaged on the disk takes no panel down', async () => {
  const forms = Object.values(exhibits).filter((chart) => chart && JSON.stringify(chart).length < 8000) as ChartRecord[]
  const damaged = fc
    .constantFrom(...forms)
    .chain((chart) => fc.tuple(fc.constant(chart), fc.constantFrom(...waysIn(chart)), fc.jsonValue({ maxDepth: 2 })))
  await fc.assert(
    fc.asyncProperty(damaged, async ([chart, way, value]) => {
      const copy = structuredClone(chart)
      const owner = way.slice(0, -1).reduce<Record<string, never>>((part, name) => part[name]!, copy as never)
      Object.assign(owner, { [way.at(-1)!]: value })
      await draw(copy)
    }),
    { numRuns: 500 },
  )
})

test.each(Object.entries(exhibits))('%s: drawn, or said to be gone', async (name, chart) => {
  const text = await draw(chart)
  expect(text.includes(GONE)).toBe(name === 'damaged' || name === 'no longer kept')
  expect(text).not.toMatch(/NaN|undefined|Infinity/)
})

test('a warning in plain words hides the figures as well', async () => {
  const warnings = ['The field is unknown'] as never
  const text = await draw({ ...exhibits['bars, few']!, warnings })
  expect(text).toContain('No number is shown')
  expect(text).toContain('The field is unknown')
  expect(text).not.toContain('18,420')
})
