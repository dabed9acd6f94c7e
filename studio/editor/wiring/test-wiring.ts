import { vi } from 'vitest'
import { createBlocks } from '../blocks'
import type { Gesture, Press, Release } from '../canvas/pointer'
import { createScene } from '../canvas/scene'
import { createSelection } from '../selection'
import type { EditOptions } from '../drafts/edits'
import type { Step } from '../journal/journal'
import type { ActionRecord, ActionTypeDefinition, Side } from '../model/records'
import { createShapes } from '../shapes'
import { block } from '../test-blocks'
import { createWiring } from './wiring'

/** The room on real blocks and places; what lies outside of the page is played. */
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
  let made = 0
  const steps: (Step | string)[] = []
  const help = vi.fn()
  const notify = vi.fn()
  const may = { edit: true }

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
    ...{ blocks, shapes, selection: createSelection(), drafts, notify, setHelpText: help, removeHelpText: vi.fn() },
    state: { grid_size: 32 } as never,
    hub: { emit: vi.fn(), on: vi.fn(), off: vi.fn() } as never,
    colors: () => ({}),
    username: () => 'me',
    canEdit: () => may.edit,
    mayEdit: () => may.edit,
    types: { types, getType: async (type) => types[type] ?? null },
    canvas: { scene, gestures, overlays: [], thinning: [], stage: { redraw() {} } },
  })
  blocks.put(records)

  const element = (guid: string, side: Side, id: string): Element => {
    const pin = document.createElement('div')
    const marks = { 'bp-action-guid': guid, 'bp-pin-drag': side, 'bp-pin-id': id }
    for (const [name, value] of Object.entries(marks)) pin.setAttribute(name, value)
    return pin
  }
  const at = (x: number, y: number, button: number) => ({
    event: { button, type: 'pointerup' } as PointerEvent,
    point: { x, y },
    place: { x, y },
  })

  return {
    ...{ blocks, scene, wiring, drafts, steps, help, notify, may },
    record: (guid: string) => blocks.records.get(guid)!,
    element,

    /** Presses a pin; answers what lets it go, there or elsewhere. */
    press([guid, method, id]: [string, Side, string], [x, y]: [number, number], button = 0) {
      const pin = { guid, method, id, type: '' }
      const press: Press = { ...at(x, y, button), pin, head: null, target: element(guid, method, id) }
      const hold = gestures[0]!(press)
      return (toX = x, toY = y, target: Element | null = null) => {
        const release: Release = { ...at(toX, toY, button), target }
        hold?.move(release)
        hold?.release(release)
      }
    },
  }
}
