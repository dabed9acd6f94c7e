import { createHmac } from 'node:crypto'
import type { Stored } from './store'

export interface Tokens<T extends object> {
  issue(user: Stored<T>): string
  userOf(token: string | undefined): Stored<T> | undefined
}

/** A token is worked out from the user and the cluster's seed, so that a saved session outlives the server. */
export function createTokens<T extends object>(secret: string, users: () => readonly Stored<T>[]): Tokens<T> {
  const known = new Map<string, string>()
  function digits({ _meta: { guid } }: Stored<T>): string {
    let text = known.get(guid)
    if (!text) known.set(guid, (text = createHmac('sha256', secret).update(guid).digest('hex').slice(0, 48)))
    return text
  }
  return {
    issue: (user) => `1-${digits(user)}`,
    userOf(token) {
      const asked = token?.replace(/^1-/, '')
      return asked ? users().find((user) => digits(user) === asked) : undefined
    },
  }
}
