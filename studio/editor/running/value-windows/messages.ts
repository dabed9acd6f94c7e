/** What a value window and the canvas that opened it tell each other, always within the studio's own origin. */
export const ASK = 'kelm:simulation-value:ready'
export const ANSWER = 'kelm:simulation-value'

export type Answer =
  | { readonly state: 'ready'; readonly value: unknown }
  | { readonly state: 'error'; readonly error: string }
  /** The cluster has it no more. */
  | { readonly state: 'missing' }
  /** This canvas knows nothing of the window. */
  | { readonly state: 'unknown' }
