import { shallowRef } from 'vue'

/** Rows that are put in another order by dragging them. `row` has the attributes of one; a row stays in its list. */
export function useDragOrder(move: (from: number, to: number) => unknown) {
  const dragged = shallowRef<number>()
  const over = shallowRef<number>()

  function end(): void {
    dragged.value = over.value = undefined
  }
  /** Files, and rows of other lists, are for those around the list. */
  const taken =
    (act: (from: number) => void) =>
    (event: DragEvent): void => {
      if (dragged.value === undefined) return
      event.stopPropagation()
      event.preventDefault()
      act(dragged.value)
    }

  return {
    row: (index: number) => ({
      draggable: true,
      class: {
        'is-dragged': dragged.value === index,
        'is-over': over.value === index && dragged.value !== index,
        // Moved down, a row comes to stand behind the one that it is dropped on.
        'is-behind': dragged.value !== undefined && dragged.value < index,
      },
      onDragstart(event: DragEvent) {
        event.stopPropagation()
        dragged.value = index
        event.dataTransfer!.effectAllowed = 'move'
        event.dataTransfer!.setData('text/plain', String(index))
      },
      onDragover: taken(() => void (over.value = index)),
      onDragleave: taken(() => over.value === index && (over.value = undefined)),
      onDragend: end,
      onDrop: taken((from) => {
        end()
        if (from !== index) move(from, index)
      }),
    }),
  }
}
