import { ApiError } from './errors'
import type { Reply } from './site'

/** A failure that the next calls get in place of their answer. Every part may be left out. */
export interface Fault {
  method?: string
  /** How the path begins. */
  path?: string
  code?: string
  status?: number
  /** Goes beside `error`; a list becomes the refused input names. */
  fields?: Record<string, unknown> | string[]
  /** How many calls; without it all of them. */
  times?: number
  delay?: number
  raw?: string
}

export interface Faults {
  /** User names whose tokens answer this code. */
  readonly expired: Map<string, string>
  add(fault: Fault): void
  play(method: string, path: string): Promise<Reply | undefined>
  clear(): void
  /** The same, and calls that are delayed go on at once. */
  release(): void
}

/** What windows tell each other. A fault hits it only by name: it comes right before what it is about. */
const RELAY = 'blueprintactions/realtime/'

export function createFaults(): Faults {
  const expired = new Map<string, string>()
  let faults: Fault[] = []
  let delayed: (() => void)[] = []
  function clear(): void {
    faults = []
    expired.clear()
  }
  return {
    expired,
    add: (fault) => void faults.push({ ...fault }),
    async play(method, path) {
      const isMeant = ({ path: begin = '' }: Fault) =>
        path.startsWith(begin) && (!path.startsWith(RELAY) || begin.startsWith(RELAY))
      const fault = faults.find((one) => (!one.method || one.method.toUpperCase() === method) && isMeant(one))
      if (!fault) return undefined
      if (fault.times !== undefined && --fault.times <= 0) faults = faults.filter((one) => one !== fault)
      const { delay, raw, code, status, fields = {} } = fault
      if (delay)
        await new Promise<void>((resolve) => {
          delayed.push(resolve)
          setTimeout(resolve, delay)
        })
      if (raw !== undefined) return { status: status ?? 200, result: {}, raw }
      if (code) throw new ApiError(code, Array.isArray(fields) ? { fields } : fields, status)
      return undefined
    },
    clear,
    release() {
      clear()
      for (const goOn of delayed) goOn()
      delayed = []
    },
  }
}
