import { onBeforeUpdate, onUpdated, type Ref } from 'vue'

/** Keeps the keyboard in a column of pins: it follows a pin that moves, and leaves a removed one for the next. */
export function keepKeyboard(column: Readonly<Ref<HTMLElement | null>>): void {
  let holder: HTMLElement | null = null
  let index = -1
  const rows = () => [...column.value!.children] as HTMLElement[]

  onBeforeUpdate(() => {
    // `:focus-visible` leaves out focus by mouse, which needs no place to go on from.
    holder = column.value!.querySelector<HTMLElement>(':focus-visible')
    index = rows().findIndex((row) => row.contains(holder))
  })
  onUpdated(() => {
    if (!holder || document.activeElement !== document.body) return
    const moved = rows().find((row) => row.contains(holder))
    const row = moved ?? rows()[index] ?? rows().at(-1)
    // The row has to get the keyboard first: the buttons beside a pin appear only then.
    row?.focus({ preventScroll: true })
    if (moved) holder.focus({ preventScroll: true })
    else if (document.activeElement === document.body) row?.querySelector('button')?.focus({ preventScroll: true })
  })
}
