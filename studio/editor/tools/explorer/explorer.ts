import { shallowReactive, shallowRef } from 'vue'
import type { Foundation } from '../../ground/foundation'
import { createLifetime } from '#core/events/lifetime'
import { SECTIONS, type Section } from './sections'

/** Knows whether the list of blocks is open, and what it shows when it is opened again. */
export function createExplorer({ hub }: Pick<Foundation, 'hub'>) {
  const lifetime = createLifetime()
  const active = shallowRef(false)
  const memory = {
    searchQuery: shallowRef(''),
    folded: shallowReactive(new Set<Section>(SECTIONS.filter(({ isFoldedFirst }) => isFoldedFirst))),
    /** The guid of the block to which the operator went last. */
    activeItem: shallowRef(''),
  }

  function toggleMenu(): void {
    active.value = !active.value
    if (active.value) hub.emit('bp:menu:close')
  }
  const setInactive = (): void => void (active.value = false)

  lifetime.follow(hub, 'bp:explorer:toggle', toggleMenu)
  lifetime.follow(hub, 'bp:explorer:close', setInactive)
  return { active, memory, toggleMenu, setInactive, dispose: lifetime.dispose }
}

export type Explorer = ReturnType<typeof createExplorer>
