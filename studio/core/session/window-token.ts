import { heldToken, holdToken, isDesktop } from '../window/desktop'

export const TOKEN_KEY = 'access_token'
/** What a sign-in needs itself, and the router. */
const SIGN_IN = /^(access_token|studio_signin_|vue-router)/

/** Of this page: the token, and what storage holds for it. */
let held: { token: string; ticket?: string } | null = null

/**
 * What the window's next page takes over, and pages that it opens. Browsers write session storage to the disk in the
 * clear, so on the desktop it holds a ticket in place of the token, which the host process has in memory.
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

  /** For the next user of the window: what pages remember, as what was searched for, is nobody else's business. */
  forgetPages(): void {
    for (const key of Object.keys(sessionStorage)) if (!SIGN_IN.test(key)) sessionStorage.removeItem(key)
  },

  /** Before that a new page can't read the token. */
  async open(): Promise<void> {
    const ticket = isDesktop() && !held && sessionStorage.getItem(TOKEN_KEY)
    const token = ticket && (await heldToken(ticket))
    if (token && !held) held = { token, ticket }
  },
}
