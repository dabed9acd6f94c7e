import { useChoiceList } from '#core/keys-and-pointer/choice-list'
import { Logger } from '#core/events/logger'
import { reasonOf } from '../form/refusal'
import { messageOf } from '#libs/values'
import { computed, onScopeDispose, ref, shallowRef } from 'vue'

export interface PickerOptions<Row, Found = readonly Row[]> {
  /**
   * Searches for a text, and shows results as often as there are better ones. `show` answers false, and changes
   * nothing, once another text is wanted or the picker is gone.
   */
  search(text: string, show: (found: Found) => boolean): Promise<unknown>
  /** Takes the chosen row. `since` was typed after Enter, while the search still ran: it is for the next step. */
  choose(row: Row, since?: string): unknown
  /** Called when Enter has found no row to take. */
  chooseNone?(): unknown
  /** Tells rows apart: the mark stays on its row when others come. */
  keyOf(row: Row): unknown
  /** The row's colour in three numbers, like the window's pin colours. */
  colorOf?(row: Row): string | undefined
  /** The milliseconds between the last key and the search. */
  pause?: number
  /** The rows to choose from, if they are more or others than what was found. */
  rowsOf?(found: Found, text: string): readonly Row[]
  /** The row that Enter takes until another is marked, or -1. */
  first?(rows: readonly Row[]): number
  /** May Enter take this row before anybody has seen it? Any other row waits for the next Enter. */
  isMeant?(row: Row): boolean
  /** The row to which the first arrow down leads. */
  begin?(rows: readonly Row[]): number
  /** A row that Enter was pressed for is chosen even if the list has gone before it was found. */
  outlives?: boolean
}

/** How long it takes to see what was found. A key that comes sooner was not meant for it. */
const GLANCE_MS = 400

const log = new Logger('Picker')

/** The behaviour of every list to pick from, without its looks: type, see, choose. */
export function usePicker<Row, Found = readonly Row[]>({
  search,
  choose,
  chooseNone,
  keyOf,
  pause = 100,
  rowsOf = (found) => found as readonly Row[],
  first = () => 0,
  isMeant = () => true,
  begin = () => 0,
  outlives = false,
}: PickerOptions<Row, Found>) {
  const text = ref('')
  /** The last results, and the text that they were found for. */
  const answer = shallowRef<{ readonly found: Found; readonly text: string }>()
  const rows = computed(() => (answer.value ? rowsOf(answer.value.found, answer.value.text) : []))
  /** True once the search for the text has ended. Enter then takes the first row, so that row is marked. */
  const isFound = ref(false)
  let foundAt = 0
  /** Why the search failed. Without a reason, an empty list would mean that nothing was found. */
  const failure = ref('')
  const list = useChoiceList({
    rows: () => rows.value,
    keyOf,
    first: () => (isFound.value ? first(rows.value) : -1),
    begin: () => begin(rows.value),
  })

  let asked = 0
  let timer: ReturnType<typeof setTimeout> | undefined
  let running: Promise<unknown> = Promise.resolve()
  /** Enter was pressed, and the row that it takes isn't certain yet. */
  const isPicking = ref(false)

  function look(): void {
    clearTimeout(timer)
    timer = undefined
    isFound.value = false
    const number = ++asked
    const wanted = text.value
    const show = (found: Found) => {
      if (number !== asked) return false
      failure.value = ''
      answer.value = { found, text: wanted }
      return true
    }
    running = search(wanted, show)
      .catch((error: unknown) => {
        log.error('Could not search:', messageOf(error))
        if (number !== asked) return
        answer.value = undefined
        failure.value = reasonOf(error)
      })
      .then(() => {
        if (number !== asked) return
        isFound.value = true
        foundAt = performance.now()
      })
  }

  function typed(): void {
    if (isPicking.value) return
    isFound.value = false
    clearTimeout(timer)
    if (pause) timer = setTimeout(look, pause)
    else look()
  }

  /** The row that Enter takes. None if it has come just now, as it may be another than the operator thinks. */
  function rowToTake(): Row | undefined {
    const { marked } = list
    const isSeen = performance.now() - foundAt > GLANCE_MS
    return marked !== undefined && (isSeen || isMeant(marked)) ? marked : undefined
  }

  async function enter(): Promise<void> {
    if (isPicking.value) return
    // After a failed search there is nothing to choose from, so Enter searches again.
    if (failure.value && isFound.value) return look()
    const entered = text.value
    // A row that was found for an earlier text may be marked, but was not meant.
    const isMarked = list.at >= 0 && answer.value?.text === entered
    if (isMarked && rowToTake() === undefined) return
    isPicking.value = true
    if (!isMarked) {
      if (timer) look()
      await running
    }
    isPicking.value = false
    const all = text.value
    const since = all.startsWith(entered) ? all.slice(entered.length) : ''
    const row = rowToTake()
    if (row !== undefined) choose(row, since)
    else if (!failure.value) chooseNone?.()
    // Text that was typed after Enter, and that nobody has taken, is searched for.
    if (all !== entered && all === text.value) typed()
  }

  onScopeDispose(() => {
    clearTimeout(timer)
    if (!outlives || !isPicking.value) asked++
  })

  return {
    text,
    answer,
    rows,
    isFound,
    isPicking,
    failure,
    list,
    look,
    typed,
    keydown: (event: KeyboardEvent): void =>
      // Tab waits until the row is chosen, since only that opens the way to the next setting.
      list.keydown(event, { Enter: enter, ...(isPicking.value && { Tab() {} }) }),
  }
}
