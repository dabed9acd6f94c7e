import { shallowReactive, toRaw } from 'vue'
import { createListeners } from './listeners'

/** The selected blocks, in the order in which they were selected. */
export function createSelection() {
  const activeActions = shallowReactive(new Set<string>())
  const selected = toRaw(activeActions)
  const changed = createListeners<[guids: readonly string[]]>()

  function change(apply: () => void): void {
    const before = new Set(selected)
    apply()
    const touched = [...new Set([...before, ...selected])].filter((guid) => !before.has(guid) || !selected.has(guid))
    if (touched.length) changed.tell(touched)
  }

  return {
    activeActions: activeActions as ReadonlySet<string>,
    has: (guid: string): boolean => selected.has(guid),
    isAlone: (guid: string): boolean => selected.size === 1 && selected.has(guid),

    renderActionsActive: (guids: Iterable<string>) =>
      change(() => {
        for (const guid of guids) activeActions.add(guid)
      }),

    /** Deselects these blocks, or all of them. */
    renderActionsInactive: (guids: Iterable<string> = [...selected]) =>
      change(() => {
        for (const guid of guids) activeActions.delete(guid)
      }),

    select: (guids: Iterable<string>) =>
      change(() => {
        const wanted = new Set(guids)
        for (const guid of Array.from(selected)) if (!wanted.has(guid)) activeActions.delete(guid)
        for (const guid of wanted) activeActions.add(guid)
      }),

    /** Hears which blocks were selected or deselected. */
    onChange: changed.add,
  }
}

export type Selection = ReturnType<typeof createSelection>
