import type { Foundation } from '../../ground/foundation'
import { createLifetime } from '../../ground/lifetime'
import { componentOf, isBuilt } from '../../model/component-blocks'
import type { Writes } from './writes'

export type FollowDefinitionsOptions = Pick<Foundation, 'blocks' | 'components' | 'isReadOnly' | 'types'> & {
  writes: Pick<Writes, 'bulkUpdateAction' | 'isOnItsWay'>
}

/**
 * A component has changed: the blocks that are built of it follow, in every window by itself, and so as nobody's edit.
 * The cluster gets them like this with the next one.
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
    // Whoever reads blocks reads their types first: until these blocks are there, nothing may look edited.
    timer = setTimeout(rebuild)
  }
  lifetime.own(types.onChange(note))
  lifetime.own(() => clearTimeout(timer))

  return { dispose: lifetime.dispose }
}
