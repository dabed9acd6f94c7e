import { useChoiceList } from '#core/keys-and-pointer/choice-list'
import { Logger } from '#core/events/logger'
import { reasonOf } from '../form/refusal'
import { messageOf } from '#libs/values'
import { computed, onScopeDispose, ref, shallowRef } from 'vue'

export interface PickerOptions<Row, Found = readonly Row[]> {
  /**
   * Shows what it finds, as often as it has something better. `show` answers false, and changes nothing, once another
   * text is wanted or the picker is gone.
   */
  search(text: string, show: (found: Found) => boolean): Promise<unknown>
  /** Whoever is faster than the search types on after Enter: `since` is meant for what comes next. */
  choose(row: Row, since?: string): unknown
  /** Enter found no row to take. */
  chooseNone?(): unknown
  /** Tells rows apart: the mark stays on its row when others come. */
  keyOf(row: Row): unknown
  /** Three numbers, as the window's pin colours are. */
  colorOf?(row: Row): string | undefined
  /** After the last key, in milliseconds. */
  pause?: number
  /** What there is to choose from, where that isn't just what was found. */
  rowsOf?(found: Found, text: string): readonly Row[]
  /** The row that Enter takes until another is marked, or -1. */
  first?(rows: readonly Row[]): number
  /** Whether Enter takes a row that nobody has seen yet. Any other waits for the next Enter. */
  isMeant?(row: Row): boolean
  /** The row to which the first arrow down leads. */
  begin?(rows: readonly Row[]): number
  /** What Enter takes is chosen also when the list has gone before that was found. */
  outlives?: boolean
}

/** Whoever presses the next key sooner has not seen yet what was found. */
const GLANCE_MS = 400

const log = new Logger('Picker')

/** Type, see, choose: what every list to pick from does, without its looks. */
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
  /** What was found, and for which text. */
  const answer = shallowRef<{ readonly found: Found; readonly text: string }>()
  const rows = computed(() => (answer.value ? rowsOf(answer.value.found, answer.value.text) : []))
  /** The search for the text has ended: from now on Enter takes the first row, so it is marked. */
  const isFound = ref(false)
  let foundAt = 0
  /** Why the search failed: an empty list doesn't mean that nothing was found. */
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
  /** Enter was pressed, and what it takes isn't certain yet. */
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

  /** The row that Enter takes; not one that has come just now and may be another than the operator thinks. */
  function rowToTake(): Row | undefined {
    const { marked } = list
    const isSeen = performance.now() - foundAt > GLANCE_MS
    return marked !== undefined && (isSeen || isMeant(marked)) ? marked : undefined
  }

  async function enter(): Promise<void> {
    if (isPicking.value) return
    // Nobody has seen yet what there is to choose.
    if (failure.value && isFound.value) return look()
    const entered = text.value
    // Rows of an earlier text can be marked, but were not meant.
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
    // Nothing came of it.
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
      // The way on to the next setting is open when the row is chosen.
      list.keydown(event, { Enter: enter, ...(isPicking.value && { Tab() {} }) }),
  }
}
