import { computed, shallowReactive } from 'vue'

/** The rows that the operator picked; they stay picked through other searches. */
export function createSelection({ shown }: { shown(): readonly string[] }) {
  const selection = shallowReactive({
    /** The selected rows, in the order in which they were selected. */
    selected_guids: [] as readonly string[],

    isSelected: (guid: string): boolean => guids.value.has(guid),
    allSelected: (): boolean => all.value,
    /** The number of selected rows that the list does not show at the moment. */
    hiddenCount: (): number => {
      const visible = new Set(shown())
      return selection.selected_guids.filter((guid) => !visible.has(guid)).length
    },

    selectResult(guid: string): void {
      selection.selected_guids = guids.value.has(guid)
        ? selection.selected_guids.filter((one) => one !== guid)
        : [...selection.selected_guids, guid]
    },

    selectAllResults(): void {
      selection.selected_guids = all.value ? [] : [...new Set([...selection.selected_guids, ...shown()])]
    },

    clear(): void {
      selection.selected_guids = []
    },
  })

  const guids = computed(() => new Set(selection.selected_guids))
  const all = computed(() => shown().length > 0 && shown().every((guid) => guids.value.has(guid)))
  return selection
}

export type Selection = ReturnType<typeof createSelection>
