import { computed, ref, shallowRef, watch } from 'vue'

export interface ChoiceListOptions<Row> {
  /** The rows to choose from, none while the list is closed. */
  rows(): readonly Row[]
  /** Tells rows apart: the mark stays on its row when others come. */
  keyOf?(row: Row): unknown
  /** The row that is marked until the operator marks another, or -1. */
  first?(): number
  /** The row that the first arrow down marks, if not the first one. */
  begin?(): number
  /** The beginning of its elements' ids. */
  id?: string
}

type Keys = Readonly<Record<string, (event: KeyboardEvent) => unknown>>

/** How many rows are drawn at first. In a long list the others follow as it scrolls. */
const STEP = 50

let lists = 0

/**
 * The rows below a field, to choose one from. The arrow keys or the moving pointer mark a row; the keyboard stays in
 * the field. The list's owner draws it: `field`, `box` and `option` are the attributes of the three kinds of elements.
 */
export function useChoiceList<Row>({
  rows,
  keyOf = (row) => row,
  first = () => 0,
  begin = () => 0,
  id = `choices-${++lists}`,
}: ChoiceListOptions<Row>) {
  const all = computed(rows)
  /** The key of the row that the operator marked. */
  const own = shallowRef<unknown>()
  const at = computed(() => {
    const found = own.value === undefined ? -1 : all.value.findIndex((row) => keyOf(row) === own.value)
    return found < 0 ? Math.min(first(), all.value.length - 1) : found
  })
  const marked = computed((): Row | undefined => all.value[at.value])
  const span = ref({ from: 0, to: STEP })
  const drawn = computed(() => {
    const { from, to } = span.value
    return all.value.slice(from, to).map((row, place) => ({ row, index: from + place }))
  })
  let isPointed = false

  const idOf = (index: number) => `${id}-option-${index}`

  /** Marks a row, or without one the first row again. */
  function mark(row?: Row): void {
    isPointed = false
    own.value = row === undefined ? undefined : keyOf(row)
  }

  /** Moves the mark, and past either end goes on at the other. */
  function step(by: 1 | -1): void {
    const { length } = all.value
    const from = at.value >= 0 ? at.value : by < 0 ? length : begin() - 1
    if (length) mark(all.value[(from + by + length) % length])
  }

  /** Scrolls the list to the marked row. The browser's own way would also move the page, or the canvas, around it. */
  function reveal(): void {
    const row = document.getElementById(idOf(at.value))
    const box = row?.parentElement
    if (!row || !box || isPointed) return
    // For the first row the list scrolls to its top, so that what stands above the row is seen too.
    const top = at.value && row.offsetTop - (row.offsetParent === box ? 0 : box.offsetTop)
    box.scrollTop = Math.min(top, Math.max(box.scrollTop, top + row.offsetHeight - box.clientHeight))
  }

  function scrolled({ currentTarget }: Event): void {
    const { scrollTop, clientHeight, scrollHeight } = currentTarget as Element
    const { from, to } = span.value
    if (from > 0 && scrollTop < clientHeight) span.value = { from: Math.max(0, from - STEP), to }
    else if (to < all.value.length && scrollTop + 2 * clientHeight > scrollHeight) span.value = { from, to: to + STEP }
  }

  watch([() => all.value[0], at], ([start, index], [before]) => {
    // Another first row means another list, which is drawn from its start.
    const { from, to } = start === before ? span.value : { from: 0, to: STEP }
    const isDrawn = index < 0 || (index >= from && index < to)
    span.value = isDrawn ? { from, to } : { from: Math.max(0, index - STEP / 2), to: index + STEP / 2 }
  })
  watch([at, marked], reveal, { flush: 'post' })

  return {
    get at() {
      return at.value
    },
    get marked() {
      return marked.value
    },
    /** The rows to draw, where there may be very many. */
    get drawn() {
      return drawn.value
    },
    mark,
    step,

    /** Handles the keys of the field: the arrows move the mark, and `keys` are the owner's own. */
    keydown(event: KeyboardEvent, keys: Keys = {}): void {
      const acts: Keys = { ArrowDown: () => step(1), ArrowUp: () => step(-1), ...keys }
      const act = acts[event.key]
      // An Enter that is held down has chosen already.
      if (!act || (event.repeat && event.key === 'Enter')) return
      event.preventDefault()
      act(event)
    },

    get field() {
      const isOpen = all.value.length > 0
      return {
        role: 'combobox',
        autocomplete: 'off',
        spellcheck: false,
        'aria-autocomplete': 'list' as const,
        'aria-expanded': isOpen,
        'aria-controls': isOpen ? `${id}-list` : undefined,
        'aria-activedescendant': at.value < 0 ? undefined : idOf(at.value),
        onInput: () => mark(),
      }
    },
    get box() {
      return {
        id: `${id}-list`,
        role: 'listbox',
        onScrollPassive: scrolled,
        // The keyboard stays in the field.
        onMousedown: (event: Event) => event.preventDefault(),
      }
    },
    option(index: number) {
      return {
        id: idOf(index),
        role: 'option',
        class: { 'is-active': index === at.value },
        'aria-selected': index === at.value,
        'aria-posinset': index + 1,
        'aria-setsize': all.value.length,
        onPointermove() {
          mark(all.value[index])
          isPointed = true
        },
      }
    },
  }
}
