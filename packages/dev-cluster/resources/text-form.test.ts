import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import type { Block, Blueprint } from '../blueprints/records'
import { createCluster } from '../server'
import type { Stored } from '../store'
import { openWindow, play, tokenFor } from '../test-client'

vi.setConfig({ testTimeout: 30_000 })
const cluster = createCluster({ address: '127.0.19.1', port: 0, quiet: true })
type Window = Awaited<ReturnType<typeof openWindow>>

let robin: Window
let ines: Window
let all: Stored<Blueprint>[]

beforeAll(() => cluster.start())
afterAll(() => cluster.stop())
beforeEach(async () => {
  await play(cluster.url, 'reset')
  robin = await openWindow(cluster.url, await tokenFor(cluster.url))
  ines = await openWindow(cluster.url, await tokenFor(cluster.url, 'ines'))
  all = (await robin.request('POST', 'blueprints/search', { body: { limit: -1 } })).result
})

const called = (title: string) => all.find((one) => one.title === title)!._meta.guid
const blocksOf = async (guid: string) => {
  const body = { term: { blueprint_guid: guid }, limit: -1 }
  return (await robin.request('POST', 'blueprintactions/search', { body })).result as Stored<Block>[]
}

interface Exported {
  source: string
  lock: object
  update_hashes: object
  source_view: string
  stats: { nodes: number }
}
const load = async (guid: string, positions = '1') =>
  (await robin.request('GET', `blueprints/${guid}/source`, { query: { view: 'staged', positions } })).result as Exported
const send = (guid: string, mode: 'dry_run' | 'stage', body: Exported): Promise<{ code?: number; result: Answer }> =>
  robin.request('POST', `blueprints/${guid}/source`, { query: { [mode]: '1', view: 'staged' }, body })
interface Answer {
  errors: { pos: { line: number; col: number }; msg: string }[]
  warnings: string[]
  diff: { create: object[]; update: { guid: string; layout_only: boolean }[]; remove: object[] }
  staged?: number
  error?: string
  guids?: string[]
}

it('changes nothing when a text goes back as it came, with and without positions', async () => {
  for (const { title, _meta } of all) {
    for (const positions of ['1', '0']) {
      const before = await blocksOf(_meta.guid)
      const text = await load(_meta.guid, positions)
      expect(text.stats.nodes).toBe(before.length)
      // Without the lock's digests every line counts as edited, and must still say exactly what stands in its block.
      const lock = Object.fromEntries(Object.entries(text.lock).map(([name, [guid]]) => [name, [guid, '']]))
      const answers = [await send(_meta.guid, 'stage', text), await send(_meta.guid, 'dry_run', { ...text, lock })]
      for (const { result } of answers) {
        expect(result, title).toMatchObject({ errors: [], diff: { create: [], update: [], remove: [] } })
      }
      expect(answers[0]!.result.staged).toBe(0)
      expect(await blocksOf(_meta.guid)).toEqual(before)
    }
  }
})

describe('an edited text', () => {
  it('becomes drafts: changed, moved, new and removed blocks, and wires on both sides', async () => {
    const guid = called('Invoice mail')
    const text = await load(guid)
    const before = await blocksOf(guid)
    const log = before.find(({ type }) => type === 'function_email')!
    const [name] = Object.entries(text.lock).find(([, [one]]) => one === log._meta.guid)!
    const source = `${text.source.replaceAll(/@xy -?\d+ (-?\d+)/g, '@xy 64 $1')}
      // Somebody's own words
      hello = value_default(value: "It's \\"here\\" -> there // not a comment", list: [
        1, {"deep": [true, null]}
      ])
      last = function_log(label: "done") // @xy 32 64
      hello.value -> last.value
      ${name}.flow -> last.flow
      7 -> last.label`
    const check = await send(guid, 'dry_run', { ...text, source })
    expect(check.result.errors).toEqual([])
    expect(check.result.diff.create).toHaveLength(2)
    expect(check.result.diff.update.filter(({ layout_only }) => !layout_only)).toEqual([
      { guid: log._meta.guid, layout_only: false },
    ])
    expect(await blocksOf(guid)).toEqual(before)

    const { result } = await send(guid, 'stage', { ...text, source })
    expect(result.staged).toBe(before.length + 2)
    const after = await blocksOf(guid)
    const hello = after.find(({ unsaved }) => unsaved?.list)!
    const last = after.find(({ unsaved }) => unsaved?.is_created && unsaved.type === 'function_log')!
    const value = 'It\'s "here" -> there // not a comment'
    expect(hello.unsaved).toMatchObject({ value, list: [1, { deep: [true, null] }] })
    expect(hello.unsaved).not.toHaveProperty('position')
    expect(last.unsaved).toMatchObject({ position: [64, 32], modified_user: 'demo' })
    const wire = { type: 'value', out_id: 'value', in_id: 'value' }
    expect(hello.unsaved!.out_pins).toEqual([{ action_guid: last._meta.guid, ...wire }])
    expect(last.unsaved!.in_pins).toEqual([
      { action_guid: hello._meta.guid, ...wire },
      { action_guid: log._meta.guid, type: 'flow', out_id: 'flow', in_id: 'flow' },
      { in_id: 'label', value: 7 },
    ])
    // The text now shows what was staged; without the two new blocks it takes them away again.
    const next = await load(guid)
    const names = Object.entries(next.lock).filter(([, [one]]) => [hello, last].some(({ _meta }) => _meta.guid === one))
    const without = next.source
      .split('\n')
      .filter((line) => !names.some(([one]) => line.includes(one)))
      .join('\n')
    expect((await send(guid, 'stage', { ...next, source: without })).result).toMatchObject({ errors: [], staged: 3 })
    expect((await load(guid)).stats.nodes).toBe(before.length)
  })

  const faults: [string, string, number, string][] = [
    ['an unknown block', 'gone.flow -> also.flow', 1, 'No block is called gone'],
    ['no JSON', 'x = value_default(value: {"a": 1,})', 26, 'This value is no JSON'],
    ['an open bracket', 'x = value_default(value: [1, 2', 26, 'This value has no end'],
    ['half a wire', '5 ->', 5, 'Here should stand the name of a block'],
    ['an unknown type', 'x = value_defalt()', 1, 'This cluster has no such block type'],
    ['more than a statement', 'x = value_default() y', 21, 'Here should stand the end of the line'],
  ]
  it.each(faults)('with %s says where, and stages nothing', async (_, line, col, msg) => {
    const guid = called('Invoice mail')
    const text = await load(guid)
    const source = `${text.source}\n${line}\n`
    const { result } = await send(guid, 'stage', { ...text, source })
    expect(result.errors).toEqual([{ pos: { line: text.source.split('\n').length + 1, col }, msg }])
    expect(result.staged).toBe(0)
    expect((await load(guid)).source).toBe(text.source)
  })

  it('reports every fault in one go, at its own line', async () => {
    const guid = called('Invoice mail')
    const text = await load(guid)
    const source = 'a = (\n\nb = value_default()\nb = value_default()\nc.value -> b.value\n'
    const { result } = await send(guid, 'dry_run', { ...text, source })
    expect(result.errors.map(({ pos }) => pos.line)).toEqual([1, 4, 5])
  })

  it('never overwrites what others did meanwhile', async () => {
    const guid = called('Invoice mail')
    const text = await load(guid)
    const [mine, theirs] = (await blocksOf(guid)).filter(({ type }) => type?.startsWith('function_')) as [Found, Found]
    const insert = (_: string, start: string, next: string) => `${start}note: 1${next === ')' ? '' : ', '}${next}`
    const edit = (from: Found) => {
      const [name] = Object.entries(text.lock).find(([, [one]]) => one === from._meta.guid)!
      return { ...text, source: text.source.replace(new RegExp(`^(${name} = \\w+\\()(.)`, 'm'), insert) }
    }
    const write = (window: Window, { unsaved, ...block }: Found, fields: object) => {
      const body = [{ ...(unsaved ?? block), ...fields, _meta: block._meta }]
      return window.request('PUT', 'blueprintactions/bulkunsaved', { body })
    }

    await write(robin, mine, { position: [0, 0] })
    expect(await send(guid, 'stage', edit(mine))).toMatchObject({
      code: 409,
      result: { error: 'SOURCE_STALE', guids: [mine._meta.guid] },
    })
    await write(ines, theirs, { position: [0, 0] })
    expect((await send(guid, 'stage', edit(theirs))).result.error).toBe('FOREIGN_OVERLAY')
    // Lines that nobody edited do not take their work back either.
    const other = (await blocksOf(guid)).find(({ unsaved }) => !unsaved)!
    expect((await send(guid, 'stage', edit(other))).result).toMatchObject({ staged: 1 })
    const after = await blocksOf(guid)
    expect(after.find(({ _meta }) => _meta.guid === theirs._meta.guid)!.unsaved!.position).toEqual([0, 0])
  })
})

type Found = Stored<Block>
