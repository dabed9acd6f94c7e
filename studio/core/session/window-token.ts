import { heldToken, holdToken, isDesktop } from '../window/desktop'

export const TOKEN_KEY = 'access_token'
/** Storage keys of the sign-in itself and of the router, which outlast a change of user. */
const SIGN_IN = /^(access_token|studio_signin_|vue-router)/

/** The token of this page, and the ticket that storage holds in its place. */
let held: { token: string; ticket?: string } | null = null

/**
 * Session storage, which the window's next page takes over, and the pages that it opens. Browsers write it to the disk
 * in the clear. So on the desktop it holds a ticket in place of the token, which the host process has in memory.
 */
export const WindowStorage = {
  getItem(key: string): string | null {
    const kept = sessionStorage.getItem(key)
    if (key !== TOKEN_KEY || !isDesktop()) return kept
    return held && kept === held.ticket ? held.token : null
  },

  setItem(key: string, value: string): void {
    if (key !== TOKEN_KEY || !isDesktop()) return sessionStorage.setItem(key, value)
    const own = (held = { token: value } as NonNullable<typeof held>)
    sessionStorage.removeItem(key)
    void holdToken(value).then((ticket) => {
      if (!ticket || own !== held) return
      own.ticket = ticket
      sessionStorage.setItem(key, ticket)
    })
  },

  removeItem(key: string): void {
    if (key === TOKEN_KEY) held = null
    sessionStorage.removeItem(key)
  },

  /** Forgets what the pages remember, such as searches, before another user gets the window. */
  forgetPages(): void {
    for (const key of Object.keys(sessionStorage)) if (!SIGN_IN.test(key)) sessionStorage.removeItem(key)
  },

  /** Fetches the token for the ticket that an earlier page left. Until then the page can't read the token. */
  async open(): Promise<void> {
    const ticket = isDesktop() && !held && sessionStorage.getItem(TOKEN_KEY)
    const token = ticket && (await heldToken(ticket))
    if (token && !held) held = { token, ticket }
  },
}
