export interface CalmListeners {
  changed(calm: boolean): void
  /** A letter was typed, which answers no question: the keyboard belongs back on the harmless button. */
  typed(): void
}

/**
 * A question can come up under a hand that is typing or clicking. A press is meant for it only once nothing was pressed
 * for half a second, and no other question or window was in front. From then on only a letter breaks the calm: Tab, for
 * one, leads to the answer.
 *
 * The shell page runs the source of this function alone, so it uses nothing that stands outside it.
 */
export function watchCalm(page: EventTarget, { changed, typed }: CalmListeners) {
  const ending = new AbortController()
  const { signal } = ending
  let calm = false
  let timer: ReturnType<typeof setTimeout> | undefined

  const turn = (now: boolean) => changed((calm = now))
  function disturb(): void {
    clearTimeout(timer)
    turn(false)
    timer = setTimeout(turn, 500, true)
  }
  const press = () => calm || disturb()
  page.addEventListener('focus', disturb, { signal })
  page.addEventListener('pointerdown', press, { signal, capture: true })
  page.addEventListener(
    'keydown',
    (event) => {
      if (!/^\S$/u.test((event as KeyboardEvent).key)) return void press()
      disturb()
      typed()
    },
    { signal, capture: true },
  )

  return {
    /** Something else than a press broke the calm, as a new question does. */
    disturb,
    /** Whether a press is meant for the question. */
    meant: () => calm,
    stop: () => ending.abort(),
  }
}
