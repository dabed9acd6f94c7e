export interface CalmListeners {
  changed(calm: boolean): void
  /** A letter was typed, which answers no question: the keyboard belongs back on the harmless button. */
  typed(): void
}

/**
 * A question can come up under a hand that is typing or clicking. A press is meant for it only when for half a second
 * before nothing was pressed, and no other question or window was in front.
 *
 * The shell page runs the source of this function alone, so it uses nothing that stands outside it.
 */
export function watchCalm(page: EventTarget, { changed, typed }: CalmListeners) {
  const ending = new AbortController()
  const { signal } = ending
  let calm = false
  let meant = false
  let timer: ReturnType<typeof setTimeout> | undefined

  const wait = (pressMeant: boolean) => {
    clearTimeout(timer)
    meant = pressMeant
    calm = false
    changed(false)
    timer = setTimeout(() => {
      meant = calm = true
      changed(true)
    }, 500)
  }
  const disturb = () => wait(false)
  page.addEventListener('focus', disturb, { signal })
  page.addEventListener('pointerdown', () => wait(calm), { signal, capture: true })
  page.addEventListener(
    'keydown',
    (event) => {
      wait(calm)
      if (/^\S$/u.test((event as KeyboardEvent).key)) typed()
    },
    { signal, capture: true },
  )

  return {
    /** Something else than a press broke the calm, as a new question does. */
    disturb,
    /** Whether the latest press came in a calm moment. */
    meant: () => meant,
    stop: () => ending.abort(),
  }
}
