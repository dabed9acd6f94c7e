import { Logger } from '#core/logger'
import { messageOf } from '#libs/values'
import { onScopeDispose, ref, shallowRef } from 'vue'

export interface PickerOptions<Row> {
  /**
   * Shows what it finds, as often as it has something better. `show` answers false, and changes nothing, once another
   * text is wanted or the picker is gone.
   */
  search(text: string, show: (rows: readonly Row[]) => boolean): Promise<unknown>
  choose(row: Row): void
  /** Tells rows apart: the highlight stays on its row when others come. */
  keyOf(row: Row): unknown
  /** Three numbers, as the window's pin colours are. */
  colorOf?(row: Row): string | undefined
  /** After the last key, in milliseconds. */
  pause?: number
}

const log = new Logger('Picker')

/** Type, see, choose: what every list to pick from does, without its looks. */
export function usePicker<Row>({ search, choose, keyOf, pause = 100 }: PickerOptions<Row>) {
  const text = ref('')
  const rows = shallowRef<readonly Row[]>([])
  /** The highlighted row, or -1. */
  const item = ref(-1)
  /** No rows then says nothing about what there is. */
  const hasFailed = ref(false)

  let asked = 0
  let timer: ReturnType<typeof setTimeout> | undefined
  let running: Promise<unknown> = Promise.resolve()
  let isPicking = false

  function place(found: readonly Row[]): void {
    const marked = rows.value[item.value]
    rows.value = found
    item.value = marked === undefined ? -1 : found.findIndex((row) => keyOf(row) === keyOf(marked))
  }

  function look(): void {
    clearTimeout(timer)
    timer = undefined
    const number = ++asked
    const show = (found: readonly Row[]) => {
      if (number !== asked) return false
      hasFailed.value = false
      place(found)
      return true
    }
    running = search(text.value, show).catch((error: unknown) => {
      log.error('Could not search:', messageOf(error))
      hasFailed.value = show([])
    })
  }

  function typed(): void {
    item.value = -1
    clearTimeout(timer)
    if (pause) timer = setTimeout(look, pause)
    else look()
  }

  /** The highlighted row; without one, the first that the search for the typed text ends with. */
  async function pick(): Promise<void> {
    if (item.value < 0) {
      if (timer) look()
      const number = asked
      await running
      if (number !== asked) return
    }
    const row = rows.value[Math.max(item.value, 0)]
    if (row !== undefined) choose(row)
  }

  async function enter(): Promise<void> {
    if (isPicking) return
    isPicking = true
    await pick()
    isPicking = false
  }

  /** One step past either end is no row. */
  function step(by: 1 | -1): void {
    const places = rows.value.length + 1
    item.value = ((item.value + 1 + by + places) % places) - 1
  }

  const keys: Readonly<Record<string, () => unknown>> = {
    Enter: enter,
    ArrowDown: () => step(1),
    ArrowUp: () => step(-1),
  }

  onScopeDispose(() => {
    clearTimeout(timer)
    asked++
  })

  return {
    ...{ text, rows, item, hasFailed, look, typed, place },

    keydown(event: KeyboardEvent): void {
      const act = keys[event.key]
      // Enter also ends a word that an input method is writing.
      if (!act || event.isComposing) return
      event.preventDefault()
      act()
    },
  }
}
