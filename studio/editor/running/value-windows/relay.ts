import { isObject, messageOf } from '#libs/values'
import { ANSWER, ASK, type Answer } from './messages'

type ValueWindow = Pick<Window, 'closed' | 'postMessage'>
export type WindowMessage = Pick<MessageEvent<unknown>, 'data' | 'origin' | 'source'>

interface RelayOptions {
  fetchValue(session: string, key: string): Promise<unknown>
  /** The origin of the page. */
  origin: string
  listen(handler: (message: WindowMessage) => void): void
}

/** Brings large values from the cluster to the windows that were opened for them. */
export function simulationValueRelay({ fetchValue, origin, listen }: RelayOptions) {
  const registered = new Map<ValueWindow, { session: string; key: string }>()

  function forgetClosed(): void {
    for (const window of registered.keys()) if (window.closed) registered.delete(window)
  }

  async function answer(window: ValueWindow): Promise<void> {
    const tell = (answer: Answer) => window.postMessage({ type: ANSWER, ...answer }, origin)
    const wanted = registered.get(window)
    if (!wanted) return tell({ state: 'unknown' })
    const found = await fetchValue(wanted.session, wanted.key).then(
      (value): Answer => ((value ?? '') === '' ? { state: 'missing' } : { state: 'ready', value }),
      (error): Answer => ({ state: 'error', error: messageOf(error) }),
    )
    // The window may have been closed meanwhile, or opened for another value.
    if (!window.closed && registered.get(window) === wanted) tell(found)
  }

  listen(({ data, origin: from, source }) => {
    if (from === origin && isObject(data) && data.type === ASK && source) void answer(source as Window)
  })

  return {
    register(window: ValueWindow, session: string, key: string): void {
      forgetClosed()
      registered.set(window, { session, key })
    },
    size(): number {
      forgetClosed()
      return registered.size
    },
  }
}
