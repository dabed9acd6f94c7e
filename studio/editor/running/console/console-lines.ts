import { Format } from '#core/text/format'
import { computed, ref, shallowRef } from 'vue'
import { loggedValue, type ConsoleMessage } from '../../edits/history/console-message'
import { jsonOf } from './value-texts'

interface Line {
  /** The number of the line, in the order of arrival. */
  readonly number: number
  readonly time: string
  readonly value: unknown
}

export interface Row extends Line {
  /** The text of a line between this row and the one above. */
  readonly divider?: string
}

interface ConsoleLinesOptions {
  /** Messages that this window showed before it was loaded again, the newest first. */
  previous: readonly ConsoleMessage[]
  /** Messages that the editor heard before it opened this window, the newest first. */
  handedOver: readonly ConsoleMessage[]
}

const MOST = 100

const timeOf = (seconds: number) => Format.dateCustom(seconds, 'HH:mm:ss')

/** The lines of a console, and the rows that it shows. */
export function createConsoleLines(options: ConsoleLinesOptions) {
  let count = 0
  const lineOf = ({ message }: ConsoleMessage): Line => ({
    number: count++,
    time: timeOf(message.date),
    value: loggedValue(message.data),
  })
  const previous = shallowRef(options.previous.toReversed().map(lineOf))
  const current = shallowRef(options.handedOver.slice(0, MOST).toReversed().map(lineOf))
  const searchText = ref('')
  /** The times at which the operator looked away, each with the number of the next line. */
  const markers = shallowRef<readonly { next: number; time: string }[]>([])

  const matches = ({ value }: Line) => jsonOf(value).includes(searchText.value.toLowerCase())

  /** The text between two lines if the operator looked away in between. */
  function markerBetween(above: Line, below: Line): string | undefined {
    const marker = markers.value.findLast(({ next }) => above.number < next && next <= below.number)
    return marker && (marker === markers.value.at(-1) ? 'NEW' : marker.time)
  }

  const rows = computed((): Row[] => {
    const older = previous.value.filter(matches)
    const shown = current.value.filter(matches)
    const [first] = shown
    const dividerOf = (line: Line, above?: Line) => {
      if (above) return markerBetween(above, line)
      return line === first && older.length ? 'Previous session' : undefined
    }
    return [...older, ...shown.map((line, at) => ({ ...line, divider: dividerOf(line, shown[at - 1]) }))]
  })

  return {
    searchText,
    rows,

    /** Adds messages, the oldest first. */
    add(messages: readonly ConsoleMessage[]): void {
      current.value = [...current.value, ...messages.map(lineOf)].slice(-MOST)
    },

    clear(): void {
      previous.value = current.value = []
    },

    /** Notes that the operator has turned to another window, with the unix time in seconds. */
    lookAway(seconds: number): void {
      if (!current.value.length || markers.value.at(-1)?.next === count) return
      markers.value = [...markers.value, { next: count, time: timeOf(seconds) }]
    },
  }
}
