import { vi } from 'vitest'
import type { Component } from 'vue'
import { createBlocks } from '../../ground/blocks'
import type { Gesture, PinMark, Press, Release } from '../pointer'
import { createScene } from '../scene'
import { createSelection } from '../../ground/selection'
import type { EditOptions } from '../../edits/drafts/edits'
import type { Step } from '../../edits/journal/journal'
import type { ActionRecord, ActionTypeDefinition, Side } from '../../model/records'
import { createShapes } from '../../ground/shapes'
import { block } from '../../ground/test-blocks'
import { createWiring } from './wiring'

/** The wiring room on real blocks and places, with stand-ins for what lies outside of the page. */
export function setUpWiring(types: Record<string, ActionTypeDefinition>, records: readonly ActionRecord[]) {
  const blocks = createBlocks()
  const shapes = createShapes({
    blocks,
    typeOf: (type) => types[type],
    textWidth: () => 10,
    coreVersion: () => 0,
    isAlone: () => false,
  })
  const scene = createScene({ blocks, shapes, changed() {}, moved() {} })
  const gestures: Gesture[] = []
  const layers: Component[] = []
  let made = 0
  const steps: (Step | string)[] = []
  const help = vi.fn()
  const notify = vi.fn()
  /** `look` stands for a view where nothing can be changed. */
  const may = { edit: true, look: false }
  const thinning: (() => boolean)[] = []
  const hub = { emit: vi.fn(), on: vi.fn(), off: vi.fn() }

  const drafts = {
    updateActions(changed: readonly ActionRecord[], { description = '', step }: EditOptions = {}) {
      if (!may.edit) return false
      blocks.put(changed)
      steps.push(step ?? description)
      return true
    },
    storeAction: vi.fn(async (fields: Partial<ActionRecord>, step?: Step): Promise<ActionRecord | undefined> => {
      if (step) steps.push(step)
      const stored = { ...block(`new${++made}`), ...fields, _meta: { guid: `new${made}` } } as ActionRecord
      blocks.put([stored])
      return stored
    }),
  }
  const wiring = createWiring({
    blocks,
    shapes,
    selection: createSelection(),
    drafts,
    notify,
    setHelpText: help,
    removeHelpText: vi.fn(),
    state: { grid_size: 32 } as never,
    hub: hub as never,
    colors: () => ({}),
    username: () => 'me',
    canEdit: () => may.edit,
    isEditor: () => may.edit || may.look,
    mayEdit: () => may.edit,
    types: { types, getType: async (type) => types[type] ?? null },
    canvas: { scene, gestures, layers, overlays: [], thinning, stage: { redraw() {} } },
  })
  blocks.put(records)

  const markOf = (guid: string, method: Side, id: string): PinMark => ({ guid, method, id, type: '' })
  const at = (x: number, y: number, button: number, type = 'pointerup') => ({
    event: { button, type, x, y } as PointerEvent,
    point: { x, y },
    place: { x, y },
  })

  return {
    blocks,
    hub,
    layers,
    scene,
    wiring,
    drafts,
    steps,
    help,
    notify,
    may,
    isHighlighting: () => thinning.some((isShown) => isShown()),
    record: (guid: string) => blocks.records.get(guid)!,
    markOf,

    /** Presses a pin. Answers a function that releases the button, there or elsewhere. */
    press(pin: [string, Side, string], [x, y]: [number, number], button = 0) {
      const press: Press = { ...at(x, y, button), pin: markOf(...pin), head: null, target: document.body }
      const hold = gestures[0]!(press)
      return (toX = x, toY = y, pin: PinMark | null = null, type?: 'pointercancel') => {
        const release: Release = { ...at(toX, toY, button, type), pin }
        hold?.move(release)
        hold?.release(release)
      }
    },
  }
}
