export interface TemplateState {
  /** The text in the editor. */
  html: string
  /** The text with which the operator began. */
  initial: string
  /** The block's text now. */
  stored: string
  /** Somebody else's text, once the operator was told that saving replaces it. */
  replacing: string | null
}

/** Decides what a save does, so that nobody's template is replaced unseen. */
export function templateSaveDecision(state: TemplateState): 'close' | 'stage' | 'conflict' {
  const { html, initial, stored, replacing } = state
  if (html === initial && replacing === null) return 'close'
  return [initial, html, replacing].includes(stored) ? 'stage' : 'conflict'
}
