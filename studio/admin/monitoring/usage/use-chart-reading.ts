import { useReading, type Reading } from '#components/reading/use-reading'
import { onBeforeUnmount, onMounted, watch, type Ref } from 'vue'

export interface Clock {
  /** In milliseconds. */
  now(): number
  /** Calls once. The returned function calls it off. */
  after(milliseconds: number, call: () => void): () => void
}

const CLOCK: Clock = {
  now: Date.now,
  after(milliseconds, call) {
    const timer = setTimeout(call, milliseconds)
    return () => clearTimeout(timer)
  },
}

const IN_A_FRAME = 5
const waiting: (() => void)[] = []
let taken = 0

/** Waits for a chart's turn. All charts are read at the same minute, so each frame takes only a few, to stay smooth. */
function takeTurn(): Promise<void> {
  if (taken === 0) requestAnimationFrame(callNext)
  taken++
  return taken <= IN_A_FRAME ? Promise.resolve() : new Promise((resolve) => waiting.push(resolve))
}

function callNext(): void {
  const next = waiting.splice(0, IN_A_FRAME)
  taken = next.length
  if (taken > 0) requestAnimationFrame(callNext)
  for (const go of next) go()
}

export interface ChartReadingOptions {
  /** The card of the chart. Nothing is read before a tenth of it is seen, or nearly. */
  card: Readonly<Ref<HTMLElement | null>>
  /** The operator's choice. With another one the old answer goes, and a chart that was seen is read again. */
  choice?: () => unknown
  /** Reads again at every whole minute or hour, in seconds. */
  every?: number
  clock?: Clock
}

/** The reading of a chart on a card. Its value is null before the first answer. */
export function useChartReading<Value>(
  read: () => Promise<Value>,
  { card, choice = () => 0, every = 0, clock = CLOCK }: ChartReadingOptions,
): Reading<Value | null> {
  async function readInTurn(): Promise<Value> {
    await takeTurn()
    const answer = await read()
    await takeTurn()
    return answer
  }
  const reading = useReading<Value | null>(readInTurn, null)
  const length = every * 1000
  let isSeen = false
  let due = 0
  let callOff = () => {}

  /** Reads again at the next whole minute or hour. A timer may be a little early, or after a sleep much too late. */
  function readAgainLater(): void {
    due = (Math.floor(Math.max(due, clock.now()) / length) + 1) * length
    callOff = clock.after(due - clock.now(), () => {
      void reading.load()
      readAgainLater()
    })
  }

  let sight: IntersectionObserver | undefined
  function see(entries: readonly IntersectionObserverEntry[]): void {
    if (isSeen || !entries.some(({ isIntersecting }) => isIntersecting)) return
    isSeen = true
    sight?.disconnect()
    void reading.load()
    if (length) readAgainLater()
  }

  onMounted(() => {
    // Pages scroll in the content: seen from the window, nothing below its edge would ever be near.
    const root = card.value!.closest('.content')
    sight = new IntersectionObserver(see, { root, rootMargin: '50px', threshold: 0.1 })
    sight.observe(card.value!)
  })
  watch(choice, () => {
    if (!isSeen) return
    reading.reset()
    void reading.load()
  })
  onBeforeUnmount(() => {
    sight?.disconnect()
    callOff()
  })
  return reading
}
