import { shallowRef } from 'vue'

/** Lets the rows of a list be reordered by dragging. `row` gives the attributes of a row. */
export function useDragOrder(move: (from: number, to: number) => unknown) {
  const dragged = shallowRef<number>()
  const over = shallowRef<number>()

  function end(): void {
    dragged.value = over.value = undefined
  }
  /** Handles the list's own rows only. Dragged files, and rows of other lists, are left to the elements around it. */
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
        // A row that is moved down lands behind the one that it is dropped on.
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
