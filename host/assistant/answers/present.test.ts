/*
 * Tests the tool that shows charts, first through a whole gate and then on its own. The first test
 * follows a result from the answer in which a model reads it to the chart event, and checks that a
 * refused call brings no chart. The second stops the conversation while a chart is being drawn.
 */
import { expect, test } from 'vitest'
import { textResult } from '../gate/runs'
import { startGate } from '../gate/test-gate'
import { createPresentTools } from './present'
import { createResults } from './results'

const TOTAL = { form: 'number', title: 'Orders', from: { result: 'r1', path: 'total' } }

test('an answer that a model reads becomes a chart of its own conversation', async () => {
  const results = createResults()
  const { call, cluster, events, gate } = startGate({
    results,
    studioTools: ({ conversation }) =>
      createPresentTools({
        results,
        conversation,
        // `gate` comes from the very call that takes this function, so it may be read only later,
        // when a tool is called.
        stopCount: () => gate.stopCount(conversation),
        emit: (event) => void events.push(event),
      }),
  })
  cluster.answer = () => textResult('{"total":1204}')
  expect(await call('storage_query', { query: 'orders' })).toEqual(textResult('{"result_id":"r1","total":1204}'))
  // Drops the events of the query, so that only those of the chart are compared.
  events.length = 0

  const { content } = await call('studio_present', TOTAL)
  expect(JSON.parse((content[0] as { text: string }).text)).toMatchObject({ ok: true, shown: 'number' })
  expect(events.map(({ type }) => type)).toEqual(['tool-started', 'chart', 'tool-finished'])
  expect(events[1]).toMatchObject({ form: 'number', title: 'Orders', chart: { v: 1, plot: { value: 1204 } } })

  events.length = 0
  // Ids belong to a conversation: `r1` exists in the first one and not here.
  const elsewhere = { conversation: 'conv-2', cluster: 'a.example' }
  await expect(gate.callTool(elsewhere, 'studio_present', TOTAL)).rejects.toThrow('There is no result r1')
  await expect(call('studio_present', { ...TOTAL, title: '1,204 orders' })).rejects.toThrow('carries a number')
  expect(events.map((event) => ('ok' in event ? event.ok : event.type))).toEqual([
    'tool-started',
    false,
    'tool-started',
    false,
  ])
})

test('a chart that is being drawn when the operator stops does not come', async () => {
  const results = createResults()
  const drawn: string[] = []
  let stops = 0
  results.keep('conv', { tool: 'storage_query', args: {}, answer: { total: 1204 }, size: 14 })
  const { call } = createPresentTools({
    results,
    conversation: 'conv',
    stopCount: () => stops,
    emit: ({ title }) => void drawn.push(title),
  })
  const chart = call('studio_present', TOTAL)
  // The call has already run up to its first `await` and has read a count of 0, so this stop falls
  // between its two readings.
  stops++
  await expect(chart).rejects.toThrow('stopped')
  expect(drawn).toEqual([])
})
