import { expect, test, vi } from 'vitest'
import { compileDiagnostics, diffSummary, lineColumnOffset, markEnd } from './compile-result'
import { blueprintTokenizer } from './language'
import { checkOutcome, placeOutcome, sourceStatsText, stageOutcome, stageRefusal } from './outcomes'
import { createSource } from './source'

test.each([
  ['  // @xy 1 2', 'meta:// @xy 1 2'],
  ['// @xyz', 'comment:// @xyz'],
  ['a_1 = join(-1.5e3)', 'variableName:a_1 operator:= typeName:join bracket:( number:-1.5e3 bracket:)'],
  ['"a\\"b" "open\\', 'string:"a\\"b" string:"open\\'],
  ['a.in -> b-2.in @inonly', 'variableName:a _:. propertyName:in operator:-> def:b-2.in keyword:@inonly'],
  ['fn `my fn` `other`', 'keyword:fn def:`my fn` variableName:`other`'],
  ['x.call y', 'variableName:x _:. propertyName:call variableName:y'],
  ['GET null $rawout', 'typeName:GET atom:null keyword:$rawout'],
  ['@ @tag != %', 'operator:@ attributeName:@tag operator:!= _:%'],
])('colours %j', (line, wanted) => {
  const state = { fnName: false }
  const tokens: string[] = []
  for (let at = 0; at < line.length;) {
    const { end, style } = blueprintTokenizer(line, at, state)
    const text = line.slice(at, end)
    if (text.trim()) tokens.push(`${style ?? '_'}:${text}`)
    at = end
  }
  expect(tokens.join(' ')).toBe(wanted)
})

test('marks lie in the text, wherever the cluster puts them', () => {
  const text = 'one\ntwo\n'
  const places = [
    [1, 1],
    [0, 0],
    [2, 9],
    [9, 9],
    [2, 3],
  ].map(([line, column]) => lineColumnOffset(text, line, column))
  expect(places).toEqual([0, 0, 7, 8, 6])
  expect([0, 3, 8].map((offset) => markEnd(text, offset))).toEqual([3, 4, 8])
  const errors = [{ pos: { line: 2, col: 2 }, msg: 'bad' }, { msg: 'lost' }]
  const warnings = ['2:1: warning: odd', '1:2:  odder', 'nowhere']
  expect(compileDiagnostics({ errors, warnings }, text)).toEqual({
    marks: [
      { from: 5, to: 7, severity: 'error', message: 'bad' },
      { from: 0, to: 3, severity: 'error', message: 'lost' },
      { from: 4, to: 7, severity: 'warning', message: 'odd' },
      { from: 1, to: 3, severity: 'warning', message: 'odder' },
    ],
    notes: ['nowhere'],
  })
})

test('says what would change', () => {
  const update = [{ layout_only: true }, {}, {}]
  expect(diffSummary({ create: [1], update, outside: [1] })).toBe('1 new, 2 changed, 1 moved')
  expect(diffSummary(undefined)).toBe('No changes')
  expect(sourceStatsText({ nodes: 12, json_chars: 500, source_chars: 192 })).toBe('12 blocks · 38.4% of its JSON')
  expect(checkOutcome({ errors: [1, 2] }).message).toBe('2 errors: see the marked lines.')
  expect(checkOutcome({ errors: [], warnings: ['nowhere'] }).tone).toBe('warning')
})

test.each([
  [{ errors: [1], staged: 4 }, 'error', 'Fix 1 error before staging.'],
  [
    { rolled_back: true, conflicts: [1, 2], failed: [3] },
    'error',
    '3 blocks could not be written, so nothing was staged. Your edit is kept; try Stage again.',
  ],
  [{ failed: [1], conflicts: [1], staged: 1 }, 'error', '1 write failed; 1 change staged. Reload before trying again.'],
  [
    { conflicts: [1], staged: 4 },
    'warning',
    '1 block changed while staging and were left alone; 4 changes staged. Reload to see both.',
  ],
  [{ staged: 2 }, 'success', 'Staged 2 changes on the canvas. Review and save them there.'],
  [{}, 'info', 'Nothing to stage: the source matches the canvas.'],
])('a stage that answers %j', (answer, tone, message) => {
  expect(stageOutcome(answer)).toMatchObject({ tone, message })
})

test('explains a refusal, and names a code that it does not know', () => {
  expect(stageRefusal({ error: 'BLOCKS_CHANGED', guids: ['a'] }).message).toMatch(/^1 block changed since/)
  expect(stageRefusal(new Error('toString')).message).toBe('Staging failed: toString')
  expect(placeOutcome({ skipped_foreign: [1], staged: 0 }).tone).toBe('warning')
  expect(placeOutcome({ moved: 2 }).message).toBe('Placed 2 unpositioned blocks. Review and save them on the canvas.')
})

function setUp() {
  let shown = ''
  const order: string[] = []
  const answers: Record<string, unknown> = { GET: { source: 'a', lock: 'L', update_hashes: 'H' }, POST: {} }
  const editor = { text: () => shown, setText: (text: string) => void (shown = text), setMarks() {} }
  const request = vi.fn(async (method: string, _path: string, _request: object) => {
    order.push(method)
    if (answers[method] instanceof Error) throw answers[method]
    return answers[method]
  })
  const source = createSource({
    guid: 'bp',
    editor,
    cluster: { request } as never,
    isReadOnly: () => false,
    storage: { getItem: () => '0', setItem() {} },
    sendPending: async () => order.push('pending') > 0,
    staging: () => () => void order.push('staged'),
  })
  const type = (text: string) => (editor.setText(text), source.changed())
  return { ...source, answers, editor, order, request, type }
}

test('a stage sends what is pending first, and keeps a text that did not get through', async () => {
  const { answers, editor, exportSource, order, request, stage, state, type } = setUp()
  await exportSource()
  expect(request.mock.lastCall).toEqual(['GET', 'blueprints/bp/source', { query: { view: 'staged', positions: '0' } }])
  await stage()
  expect(order).toEqual(['pending', 'GET'])

  type('b')
  answers.POST = { staged: 4, conflicts: ['x'] }
  await stage()
  expect(request.mock.lastCall?.[2]).toEqual({
    query: { stage: '1', view: 'staged' },
    body: { source: 'b', lock: 'L', update_hashes: 'H', source_view: 'staged' },
  })
  expect(order.slice(2)).toEqual(['pending', 'POST', 'staged'])
  expect([editor.text(), state.dirty, state.message?.tone]).toEqual(['b', true, 'warning'])

  answers.POST = { staged: 1 }
  answers.GET = { source: 'b, tidied' }
  await stage()
  expect([editor.text(), state.dirty, state.message?.tone]).toEqual(['b, tidied', false, 'success'])
})

test('without a fresh export nothing can be written, and the text stays', async () => {
  const { answers, check, editor, exportSource, order, sourceReadOnly, stage, state, type } = setUp()
  await exportSource()
  type('mine')
  answers.GET = new Error('NOT_FOUND')
  await exportSource()
  expect([editor.text(), sourceReadOnly.value, state.message]).toEqual([
    'mine',
    true,
    { tone: 'error', message: 'Could not export this blueprint: NOT_FOUND' },
  ])
  await stage()
  await check()
  expect(order).not.toContain('POST')
})
