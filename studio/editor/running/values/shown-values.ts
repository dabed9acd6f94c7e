import { shallowReactive, toRaw } from 'vue'
import type { BlockRun } from './run-records'

/** The values of one flow: of the run itself, or of the iteration that a loop shows. */
export interface Layer {
  readonly blocks: ReadonlyMap<string, BlockRun>
  /** All wires through which the flow came, as "<from>_<to>". */
  readonly flow: ReadonlySet<string>
  readonly session: string
  /** Keys of values that were worked out before the run. */
  readonly precompiled: ReadonlySet<string>
  /** For an iteration: the guid of its loop, and the layer in which the loop lies. */
  readonly loop?: string
  readonly outer?: Layer
}

/** The values that a block shows, with the layer from which they are. */
export interface ShownRun extends BlockRun {
  readonly layer: Layer
  /** The layer that knows the loop's iterations. They stay known if an iteration has values for its own loop. */
  readonly loopLayer?: Layer
}

export const isInside = (layer: Layer | undefined, loop: string): boolean =>
  layer !== undefined && (layer.loop === loop || isInside(layer.outer, loop))

/**
 * The values on the canvas, in layers. For each block the newest layer that has values for it counts. When a loop shows
 * another iteration, its old layer is removed with all layers inside it, and the values below appear again.
 */
export function createShownValues() {
  const shown = shallowReactive(new Map<string, ShownRun>())
  /** The same values for loops, without Vue's tracking: of thousands of blocks in a run only a few are drawn. */
  const known = toRaw(shown)
  let layers: readonly Layer[] = []
  let lit: ReadonlySet<string> | null = null

  const has = (layer: Layer): boolean => layers.includes(layer)

  function change(next: readonly Layer[]): void {
    const changed = [...layers.filter((layer) => !next.includes(layer)), ...next.filter((layer) => !has(layer))]
    layers = next
    lit = null
    for (const guid of new Set(changed.flatMap(({ blocks }) => [...blocks.keys()]))) {
      const layer = layers.findLast(({ blocks }) => blocks.has(guid))
      const loopLayer = layers.findLast(({ blocks }) => blocks.get(guid)?.iterations)
      const iterations = loopLayer?.blocks.get(guid)?.iterations
      if (layer) shown.set(guid, { ...layer.blocks.get(guid)!, iterations, layer, loopLayer })
      else shown.delete(guid)
    }
  }

  return {
    /** The values for components, each of which reads one block. */
    shown: shown as ReadonlyMap<string, ShownRun>,
    known: known as ReadonlyMap<string, ShownRun>,
    has,

    /** The highlighted wires, as "<from>_<to>". */
    lit: (): ReadonlySet<string> => (lit ??= new Set(layers.flatMap(({ flow }) => [...flow]))),

    /** Shows a new run. Blocks that it doesn't reach keep their values, but their wires are no longer highlighted. */
    begin(first: readonly Layer[]): void {
      const reached = new Set(first.flatMap(({ blocks }) => [...blocks.keys()]))
      const left = layers.flatMap((layer) => {
        const own = [...layer.blocks].filter(([guid]) => !reached.has(guid) && known.get(guid)?.layer === layer)
        return own.length ? { ...layer, blocks: new Map(own), flow: new Set<string>() } : []
      })
      change([...left, ...first])
    },

    /** Shows an iteration of a loop, in place of the one before. */
    show: (layer: Layer & { loop: string }): void =>
      change([...layers.filter((other) => !isInside(other, layer.loop)), layer]),
    clear: (): void => change([]),
  }
}

export type ShownValues = ReturnType<typeof createShownValues>
