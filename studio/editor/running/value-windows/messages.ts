/** Messages between a value window and the canvas that opened it, always within the studio's own origin. */
export const ASK = 'kelm:simulation-value:ready'
export const ANSWER = 'kelm:simulation-value'

export type Answer =
  | { readonly state: 'ready'; readonly value: unknown }
  | { readonly state: 'error'; readonly error: string }
  /** The cluster no longer has the value. */
  | { readonly state: 'missing' }
  /** The canvas doesn't know the window. */
  | { readonly state: 'unknown' }
