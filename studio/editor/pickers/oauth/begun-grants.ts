import { oauthState } from '#core/blueprints/oauth-state'

/** Storage key of the grants that began in this browser and have not come back yet, newest first. */
const KEY = 'studio:oauth:begun'
const KEPT = 10

type Place = Pick<Storage, 'getItem' | 'setItem'>

function begun(storage: Place): unknown[] {
  try {
    const list: unknown = JSON.parse(storage.getItem(KEY) ?? '[]')
    return Array.isArray(list) ? list : []
  } catch {
    return []
  }
}

function keep(storage: Place, list: readonly unknown[]): void {
  try {
    storage.setItem(KEY, JSON.stringify(list.slice(0, KEPT)))
  } catch {
    // Without storage the grant isn't remembered: the operator is asked when the provider answers.
  }
}

/** Notes a new grant, and answers the state to send along. Nobody else can make one that `takeBegun` knows. */
export function beginGrant(storage: Place, about: readonly string[]): string {
  const text = [...about, crypto.randomUUID()].join('|')
  keep(storage, [text, ...begun(storage)])
  return btoa(text)
}

/** Whether this browser began the grant to which the state belongs. Each one counts once. */
export function takeBegun(storage: Place, state: unknown): boolean {
  const text = oauthState(state).join('|')
  const all = begun(storage)
  if (!text || !all.includes(text)) return false
  keep(
    storage,
    all.filter((one) => one !== text),
  )
  return true
}
