import type { Foundation } from '../../ground/foundation'
import { createLifetime } from '#core/events/lifetime'
import { componentOf, isBuilt } from '../../model/component-blocks'
import type { Writes } from './writes'

export type FollowDefinitionsOptions = Pick<Foundation, 'blocks' | 'components' | 'isReadOnly' | 'types'> & {
  writes: Pick<Writes, 'bulkUpdateAction' | 'isOnItsWay'>
}

/**
 * Builds the blocks of a component again when the component has changed. Every window does so by itself, so it is
 * nobody's edit, and the cluster gets the result with the next edit of the block.
 */
export function createFollowDefinitions({ blocks, components, isReadOnly, types, writes }: FollowDefinitionsOptions) {
  const lifetime = createLifetime()
  const changed = new Set<string>()
  let timer: ReturnType<typeof setTimeout> | undefined

  function rebuild(): void {
    const drawn = isReadOnly.value ? [] : [...blocks.records.values()]
    const isConcerned = (block: (typeof drawn)[number]) => isBuilt(block) && changed.has(componentOf(block))
    const rebuilt = drawn.filter(isConcerned).map((block) => components.rebuilt(block))
    changed.clear()
    blocks.put(rebuilt)
    const waiting = rebuilt.map(({ _meta }) => _meta.guid).filter(writes.isOnItsWay)
    if (waiting.length) writes.bulkUpdateAction(waiting)
  }

  function note(names: readonly string[]): void {
    for (const name of names) changed.add(name)
    clearTimeout(timer)
    // Types are read just before their blocks. Those blocks must come to the canvas first.
    timer = setTimeout(rebuild)
  }
  lifetime.own(types.onChange(note))
  lifetime.own(() => clearTimeout(timer))

  return { dispose: lifetime.dispose }
}
