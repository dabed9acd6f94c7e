export interface TemplateState {
  /** As it is in the editor. */
  html: string
  /** As the editor has got it. */
  initial: string
  /** As the block has it now. */
  stored: string
  /** What somebody else wrote, once the operator was told that saving replaces it. */
  replacing: string | null
}

/** Nobody's template is replaced unseen. */
export function templateSaveDecision(state: TemplateState): 'close' | 'stage' | 'conflict' {
  const { html, initial, stored, replacing } = state
  if (html === initial && replacing === null) return 'close'
  return [initial, html, replacing].includes(stored) ? 'stage' : 'conflict'
}
