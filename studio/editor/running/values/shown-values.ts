import { shallowReactive, toRaw } from 'vue'
import type { BlockRun } from './run-records'

/** The values of one flow: of the run itself, or of the iteration that a loop shows. */
export interface Layer {
  readonly blocks: ReadonlyMap<string, BlockRun>
  /** "<from>_<to>" of every wire that it passed. */
  readonly flow: ReadonlySet<string>
  readonly session: string
  /** Value keys of what was worked out before the run. */
  readonly precompiled: ReadonlySet<string>
  /** The loop that shows it, and the layer that the loop is in. */
  readonly loop?: string
  readonly outer?: Layer
}

/** What a block shows, and which flow that is of. */
export interface ShownRun extends BlockRun {
  readonly layer: Layer
  /** Where a loop's iterations are known: what an iteration itself says of its loop doesn't take them away. */
  readonly loopLayer?: Layer
}

export const isInside = (layer: Layer | undefined, loop: string): boolean =>
  layer !== undefined && (layer.loop === loop || isInside(layer.outer, loop))

/**
 * The values on the canvas, in layers: the newest that knows a block decides what it shows. When a loop shows another
 * iteration its old layer goes, with all that lay in it, and what was below comes back.
 */
export function createShownValues() {
  const shown = shallowReactive(new Map<string, ShownRun>())
  /** For loops: a run sets thousands of blocks, of which a few are drawn. */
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
    /** What components read: one block each. */
    shown: shown as ReadonlyMap<string, ShownRun>,
    known: known as ReadonlyMap<string, ShownRun>,
    has,

    /** Lit wires, as "<from>_<to>". */
    lit: (): ReadonlySet<string> => (lit ??= new Set(layers.flatMap(({ flow }) => [...flow]))),

    /** A new run: blocks that it doesn't reach keep what they show, their wires don't. */
    begin(first: readonly Layer[]): void {
      const reached = new Set(first.flatMap(({ blocks }) => [...blocks.keys()]))
      const left = layers.flatMap((layer) => {
        const own = [...layer.blocks].filter(([guid]) => !reached.has(guid) && known.get(guid)?.layer === layer)
        return own.length ? { ...layer, blocks: new Map(own), flow: new Set<string>() } : []
      })
      change([...left, ...first])
    },

    /** The iteration that a loop shows now, in place of the one before. */
    show: (layer: Layer & { loop: string }): void =>
      change([...layers.filter((other) => !isInside(other, layer.loop)), layer]),
    clear: (): void => change([]),
  }
}

export type ShownValues = ReturnType<typeof createShownValues>
