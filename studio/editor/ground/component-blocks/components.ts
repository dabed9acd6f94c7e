import { Logger } from '#core/events/logger'
import type { Blocks } from '../blocks'
import { componentOf, isBuilt, isToBuild } from '../../model/component-blocks'
import type { ActionRecord, ActionTypeDefinition, PinDef } from '../../model/records'
import { entriesOf, idOf, isWire, partBlocks, withEntries } from '../../model/wires'
import type { EditorState } from '../state'
import type { ActionTypes } from '../types/action-types'
import { selectComponentFallback, withHeldPins } from './build'

export interface ComponentsOptions {
  blocks: Pick<Blocks, 'records'>
  types: Pick<ActionTypes, 'types' | 'getType'>
  state: Pick<EditorState, 'currentCoreVersion'>
}

type Block = Partial<ActionRecord>

const log = new Logger('UI Components - Render')

/** Works out the results of component blocks from their settings. */
export function createComponents({ blocks, types, state }: ComponentsOptions) {
  /** Builds a block. Answers null, and logs why, if its component isn't known or can't be built. */
  function build<B extends Block>(block: B, definition: ActionTypeDefinition | null | undefined): B | null {
    if (!definition) {
      log.error('selectComponent: Could not find component', componentOf(block))
      return null
    }
    const version = state.currentCoreVersion || '?'
    const built = selectComponentFallback(withHeldPins(block, definition), definition, version)
    if (!built) log.warn('selectComponent: Component does not contain any elements, or too many', definition.type)
    return built
  }

  /** The definition for building a block. A filter is built as another component, but keeps its type. */
  const definitionFor = <D extends ActionTypeDefinition | null | undefined>({ type }: Block, definition: D): D =>
    definition && type?.startsWith('datatablefilter_') ? { ...definition, type } : definition

  /**
   * The block with results that fit its settings. `before` is the copy from which its results are: if the settings are
   * the same, nothing is done. Without a definition the results stay as they are.
   */
  function rebuilt(block: ActionRecord, before?: ActionRecord): ActionRecord {
    if (!isToBuild(block, before)) return block
    return build(block, definitionFor(block, types.types[componentOf(block)])) ?? block
  }

  return {
    rebuilt,

    /** A new block with the settings and results of its component. Null if the component isn't known. */
    async selectComponent<B extends Block>(block: B): Promise<B | null> {
      if (!isBuilt(block)) return block
      const definition = definitionFor(block, await types.getType(componentOf(block)))
      // A copied block brings its settings, so it needs none of the component's.
      const bare = block.sub_type ? {} : build<Block>({}, definition)
      return bare && build({ ...bare, ...block }, definition)
    },

    /** An edit that removes pins: the edited block without their wires and constants, and the blocks wired to them. */
    withoutLostWires(edited: ActionRecord): ActionRecord[] {
      const { guid } = edited._meta
      const before = blocks.records.get(guid)
      let own = rebuilt(edited, before)
      const others = new Map<string, ActionRecord>()
      for (const [side, list] of [['in', 'custom_pins'] as const, ['out', 'custom_out_pins'] as const]) {
        const idsOf = (block?: ActionRecord) => (block?.[list] ?? []).map(({ id }: PinDef) => id)
        const left = new Set(idsOf(own))
        const lost = new Set(idsOf(before).filter((id) => !left.has(id)))
        const held = entriesOf(own, side).filter((entry) => lost.has(idOf(entry, side) ?? ''))
        for (const wire of held.filter(isWire)) {
          const other = others.get(wire.action_guid) ?? blocks.records.get(wire.action_guid)
          const [, parted] = partBlocks(own, other, wire, side)
          if (parted) others.set(wire.action_guid, parted)
        }
        own = withEntries(
          own,
          side,
          entriesOf(own, side).filter((entry) => !held.includes(entry)),
        )
      }
      return [own, ...others.values()]
    },
  }
}

export type Components = ReturnType<typeof createComponents>
