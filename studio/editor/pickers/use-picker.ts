import { useChoiceList } from '#core/choice-list'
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
  /** Tells rows apart: the mark stays on its row when others come. */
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
  /** The search for the text has ended: from now on Enter takes the first row, so it is marked. */
  const isFound = ref(false)
  /** The search failed: an empty list doesn't mean that nothing was found. */
  const hasFailed = ref(false)
  const list = useChoiceList({ rows: () => rows.value, keyOf, first: () => (isFound.value ? 0 : -1) })

  let asked = 0
  let timer: ReturnType<typeof setTimeout> | undefined
  let running: Promise<unknown> = Promise.resolve()
  let isPicking = false

  function look(): void {
    clearTimeout(timer)
    timer = undefined
    isFound.value = false
    const number = ++asked
    const show = (found: readonly Row[]) => {
      if (number !== asked) return false
      hasFailed.value = false
      rows.value = found
      return true
    }
    running = search(text.value, show)
      .catch((error: unknown) => {
        log.error('Could not search:', messageOf(error))
        hasFailed.value = show([])
      })
      .then(() => (isFound.value ||= number === asked))
  }

  function typed(): void {
    isFound.value = false
    clearTimeout(timer)
    if (pause) timer = setTimeout(look, pause)
    else look()
  }

  async function enter(): Promise<void> {
    if (isPicking) return
    isPicking = true
    if (list.at < 0) {
      if (timer) look()
      await running
    }
    if (list.marked !== undefined) choose(list.marked)
    isPicking = false
  }

  onScopeDispose(() => {
    clearTimeout(timer)
    asked++
  })

  return {
    ...{ text, rows, hasFailed, list, look, typed },
    keydown: (event: KeyboardEvent): void => list.keydown(event, { Enter: enter }),
  }
}
