import { onBeforeUpdate, onUpdated, type Ref } from 'vue'

/** The keyboard stays in a column of pins: it goes along with a pin that moves, and from one that is removed to the next. */
export function keepKeyboard(column: Readonly<Ref<HTMLElement | null>>): void {
  let holder: HTMLElement | null = null
  let index = -1
  const rows = () => [...column.value!.children] as HTMLElement[]

  onBeforeUpdate(() => {
    // Whoever works with the pointer needs no place to go on from.
    holder = column.value!.querySelector<HTMLElement>(':focus-visible')
    index = rows().findIndex((row) => row.contains(holder))
  })
  onUpdated(() => {
    if (!holder || document.activeElement !== document.body) return
    const moved = rows().find((row) => row.contains(holder))
    const row = moved ?? rows()[index] ?? rows().at(-1)
    // The buttons beside a pin show once it has the keyboard.
    row?.focus({ preventScroll: true })
    if (moved) holder.focus({ preventScroll: true })
    else if (document.activeElement === document.body) row?.querySelector('button')?.focus({ preventScroll: true })
  })
}
