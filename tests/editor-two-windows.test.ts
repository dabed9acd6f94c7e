import { chromium, type Browser, type Page } from 'playwright-core'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { preview, type PreviewServer } from 'vite'
import type { Editor } from '../studio/editor/editor'
import type { ActionRecord, PinEnd } from '../studio/editor/model/records'
import { readBlock } from '../studio/editor/model/read-block'
import { cleanUp, ownAddress, startCluster } from './support/studio'

const executablePath = process.env.KELM_STUDIO_BROWSER ?? '/usr/bin/chromium'
const WRITE = { method: 'PUT', path: 'blueprintactions/bulkunsaved', times: 1 }
const FAULTS = [
  { ...WRITE, code: 'INTERNAL_ERROR' },
  { ...WRITE, code: 'VALIDATION_FAILED', fields: { items: [{ index: 0, errors: [{ code: 'invalid_pin' }] }] } },
  { ...WRITE, delay: 900 },
  { method: 'POST', path: 'blueprintactions', delay: 500, times: 1 },
]

let cluster: Awaited<ReturnType<typeof startCluster>>
let pages: PreviewServer
let browser: Browser

beforeAll(async () => {
  cluster = await startCluster(ownAddress())
  pages = await preview({ preview: { host: 'localhost', port: 0 }, logLevel: 'silent' })
  browser = await chromium.launch({ executablePath, args: ['--no-sandbox'] })
})
afterAll(async () => {
  await browser?.close()
  await pages?.close()
  await cleanUp()
})

declare global {
  interface Window {
    editor: Editor
    /** What each block of its own looked like after the window's last edit of it. */
    edited: Record<string, ActionRecord | null>
  }
}

/** Runs in the page: takes hold of the editor that its components share. */
function holdEditor(): boolean {
  interface Node {
    component?: { provides: Record<symbol, unknown>; subTree: Node } | null
    children?: unknown
  }
  function find(node: Node | null | undefined): unknown {
    if (!node || typeof node !== 'object') return undefined
    const provides = node.component?.provides ?? {}
    for (let own = provides; own; own = Object.getPrototypeOf(own)) {
      const key = Object.getOwnPropertySymbols(own).find(({ description }) => description === 'editor')
      if (key) return own[key]
    }
    const inner = [node.component?.subTree, ...(Array.isArray(node.children) ? (node.children as Node[]) : [])]
    for (const child of inner) {
      const found = find(child)
      if (found) return found
    }
    return undefined
  }
  const root = document.querySelector('#app') as unknown as { _vnode?: Node } | null
  const editor = find(root?._vnode) as Editor | undefined
  if (!editor?.state.blueprint || editor.state.isLoading || editor.state.servingFromCache) return false
  window.editor = editor
  return true
}

interface Bout {
  seed: number
  edits: number
  /** The blocks that this window works on. */
  guids: string[]
}

/** Runs in the page: an operator in a hurry. Answers the blocks that there are to work on now. */
async function work({ seed, edits, guids }: Bout): Promise<string[]> {
  const { blocks, drafts, history, shapes, wiring } = window.editor
  const dice = (sides: number) => {
    seed = (seed * 1103515245 + 12345) % 2147483648
    return Math.floor((seed / 2147483648) * sides)
  }
  const any = <T>(list: readonly T[]): T => list[dice(list.length)]!
  const own = new Set(guids)
  const standing = () => [...own].flatMap((guid) => blocks.records.get(guid) ?? []).filter((block) => !block.is_removed)
  const ends = (method: 'in' | 'out') =>
    standing().flatMap((action) =>
      shapes.of(action._meta.guid)[method].map((pin): PinEnd => ({ action, pin, method, type: pin.type })),
    )

  const tricks: (() => unknown)[] = [
    () => {
      const moved = standing().filter(() => !dice(3))
      const at = moved.map(({ _meta, position = [0, 0] }) =>
        [_meta.guid, [position[0] + 40 * dice(9) - 160, position[1] + 40 * dice(9) - 160]] as const)
      return drafts.updateActionPositionBulk(new Map(at))
    },
    () => drafts.updateActionWithData({ ...any(standing()), label: `Named ${dice(9999)}` }),
    () => {
      const from = any(ends('out'))
      const fitting = ends('in').filter(({ type, action }) => type === from.type && action !== from.action)
      return fitting.length && wiring.chainPins(from, any(fitting))
    },
    () => {
      const wires = standing().flatMap((block) => block.in_pins.map((wire) => ({ block, wire })))
      const free = wires.filter(({ wire }) => wire.action_guid && own.has(wire.action_guid))
      const { block, wire } = any(free) ?? {}
      return block && wiring.disconnectPin(block, wire as never, 'in')
    },
    () => {
      // Its neighbours lose their wires: they must not be the other window's.
      const isFree = ({ in_pins, out_pins }: ActionRecord) =>
        [...in_pins, ...out_pins].every(({ action_guid }) => !action_guid || own.has(action_guid))
      const free = standing().filter(isFree)
      return free.length > 4 && wiring.removeAction(any(free)._meta.guid)
    },
    () => history.undoRecent(),
    () => history.redoRecent(),
    async () => {
      const [top, left] = any(standing()).position!
      const made = await wiring.createAction(null, [top + 200, left + 400], { type: any(standing()).type })
      if (made) own.add(made._meta.guid)
    },
  ]

  window.edited ??= {}
  let isOwnEdit = false
  const stop = blocks.onChange((changes) => {
    if (isOwnEdit) for (const { guid, after } of changes) window.edited[guid] = after ?? null
  })
  for (let edit = 0; edit < edits; edit++) {
    isOwnEdit = true
    const done = any(tricks)()
    isOwnEdit = false
    await done
    await new Promise((resolve) => setTimeout(resolve, dice(100)))
  }
  stop()
  return [...own]
}

/** Runs in the page: nothing is left to write but an edit that still waits for its turn when the page goes. */
async function editLast(guids: string[]): Promise<void> {
  const { blocks, drafts } = window.editor
  do await drafts.retryHeldWrites()
  while (drafts.validation.held.size || drafts.hasUnsent())
  const block = guids.flatMap((guid) => blocks.records.get(guid) ?? []).find(({ is_removed }) => !is_removed)!
  const last = { ...block, label: 'Before the reload' }
  if (drafts.updateActionWithData(last)) window.edited[block._meta.guid] = last
}

/** Blocks as far as an operator can tell them apart. */
function pictureOf(blocks: Iterable<ActionRecord | null>) {
  const standing = [...blocks].filter((block) => block && !block.is_removed) as ActionRecord[]
  const sorted = (pins: readonly object[]) =>
    pins.map((pin) => JSON.stringify(pin, Object.keys(pin).toSorted())).toSorted()
  return Object.fromEntries(
    standing.map(({ _meta, type, label, position, in_pins, out_pins }) => [
      _meta.guid,
      { type, label, position, in_pins: sorted(in_pins), out_pins: sorted(out_pins) },
    ]),
  )
}

function brokenWires(blocks: readonly ActionRecord[]): string[] {
  const standing = blocks.filter(({ is_removed }) => !is_removed)
  const wires = (side: 'in_pins' | 'out_pins') =>
    standing.flatMap((block) =>
      block[side].flatMap(({ action_guid: other, out_id, in_id }) => {
        if (!other) return []
        const [from, to] = side === 'out_pins' ? [block._meta.guid, other] : [other, block._meta.guid]
        return `${from} ${out_id} -> ${to} ${in_id}`
      }),
    )
  const [ins, outs] = [new Set(wires('in_pins')), new Set(wires('out_pins'))]
  return [...[...ins].filter((wire) => !outs.has(wire)), ...[...outs].filter((wire) => !ins.has(wire))]
}

async function openWindow(user: string, blueprint: string): Promise<Page> {
  const page = await (await browser.newContext()).newPage()
  const address = `${pages.resolvedUrls!.local[0]}${cluster.host}`
  await page.goto(`${address}/access_token/${await cluster.token(user)}`)
  await page.waitForURL((url) => !url.pathname.includes('access_token'))
  await page.goto(`${address}/blueprints/view/${blueprint}`)
  await page.waitForFunction(holdEditor)
  return page
}

it.each([
  ['each on their own blocks: nothing is missing', true],
  ['both on the same blocks: everybody has the same in the end', false],
])('two windows on a cluster that refuses, delays and drops, %s', { timeout: 150_000 }, async (_, isApart) => {
  const asDemo = (path: string, body: object) => cluster.control('as', { user: 'demo', method: 'POST', path, body })
  const [{ _meta: original }] = await asDemo('blueprints/search', { term: { title: 'Load test 2000' } })
  const { _meta: { guid: blueprint } } = await cluster.control('clone', { guid: original.guid, blocks: 60 })
  const search = { term: { blueprint_guid: blueprint }, limit: 5000 }
  const stored = async (): Promise<ActionRecord[]> => {
    const rows: unknown[] = await asDemo('blueprintactions/search', search)
    return rows.flatMap((row) => readBlock(row) ?? [])
  }

  const windows = await Promise.all([openWindow('demo', blueprint), openWindow('tomas', blueprint)])
  const all = (await stored()).filter(({ type }) => type !== 'group').map(({ _meta }) => _meta.guid)
  const half = all.length / 2
  let guids = isApart ? [all.slice(0, half), all.slice(half)] : [all, all]
  const edited: Window['edited'] = {}
  const collect = async (page: Page) => Object.assign(edited, await page.evaluate(() => window.edited))

  let turn = 0
  async function makeTrouble(until: AbortSignal): Promise<void> {
    for (; !until.aborted; turn++) {
      await new Promise((resolve) => setTimeout(resolve, 700))
      if (turn % 7 === 6) await cluster.control('drop')
      else await cluster.control('fail', FAULTS[turn % FAULTS.length])
    }
    await cluster.control('calm')
  }
  for (const bout of [1, 2]) {
    const calm = new AbortController()
    const trouble = makeTrouble(calm.signal)
    const works = windows.map((page, who) =>
      page.evaluate(work, { seed: 7 * bout + who, edits: 35, guids: guids[who]! }),
    )
    guids = await Promise.all(works).finally(() => calm.abort())
    await trouble
    if (bout === 1) await windows[1]!.evaluate(editLast, guids[1]!)
    await Promise.all(windows.map(collect))
    if (bout === 1) {
      await windows[1]!.reload()
      await windows[1]!.waitForFunction(holdEditor)
    }
  }

  const settle = async () => {
    const { drafts } = window.editor
    await drafts.retryHeldWrites()
    return drafts.validation.held.size || drafts.hasUnsent() ? null : [...window.editor.blocks.records.values()]
  }
  await expect
    .poll(
      async () => {
        const canvases = await Promise.all(windows.map((page) => page.evaluate(settle)))
        const kept = pictureOf(await stored())
        return canvases.map((blocks) => blocks && pictureOf(blocks)).map((picture) => differences(kept, picture))
      },
      { timeout: 20_000, interval: 500 },
    )
    .toEqual([{}, {}])
  if (!isApart) return
  expect(brokenWires(await stored())).toEqual([])
  const last = Object.fromEntries(Object.entries(pictureOf(await stored())).filter(([guid]) => guid in edited))
  expect(differences(pictureOf(Object.values(edited)), last)).toEqual({})
})

/** Only what differs: two whole canvases say nothing to whoever reads the failure. */
function differences(expected: ReturnType<typeof pictureOf>, found: ReturnType<typeof pictureOf> | null) {
  if (!found) return 'not everything is written'
  const guids = new Set([...Object.keys(expected), ...Object.keys(found)])
  const differing = [...guids].filter((guid) => JSON.stringify(expected[guid]) !== JSON.stringify(found[guid]))
  return Object.fromEntries(differing.map((guid) => [guid, { expected: expected[guid], found: found[guid] }]))
}
