import { shallowReactive, shallowRef } from 'vue'
import type { Foundation } from '../../ground/foundation'
import { createLifetime } from '#core/events/lifetime'

/** Knows whether the menu at the left edge is open, and which of its sections are unfolded. */
export function createSideMenu({ hub }: Pick<Foundation, 'hub'>) {
  const lifetime = createLifetime()
  const active = shallowRef(false)
  const sectionsExpanded = shallowReactive({ actions: true, settings: true, danger: false })

  function toggleMenu(): void {
    active.value = !active.value
    // The explorer closes, since both take room from the canvas.
    if (active.value) hub.emit('bp:explorer:close')
  }
  const setInactive = (): void => void (active.value = false)

  lifetime.follow(hub, 'bp:menu:toggle', toggleMenu)
  lifetime.follow(hub, 'bp:menu:close', setInactive)
  return { active, sectionsExpanded, toggleMenu, setInactive, dispose: lifetime.dispose }
}

export type SideMenu = ReturnType<typeof createSideMenu>
