import type { Surface } from '../process/types'
import { CHAT_REFUSED } from '../tools/tool-classes'

/**
 * Tools and scripts that the AI core's instructions mention and a session of the studio doesn't have, each with a note
 * on what to do instead.
 */
const INSTRUCTION_TABLE: ReadonlyMap<string, string> = new Map([
  [
    'preview_flow',
    '`preview_flow` is not available. To show a draft, stage it (`bp_push` or `stage_flow`): it then appears on the canvas in Kelm Studio. To look at it yourself, call `studio_render_blueprint`.',
  ],
  [
    'kelm_preview_screenshot',
    '`kelm_preview_screenshot` is not available. Use `studio_screenshot_blueprint` for the canvas the operator has open, or `studio_render_blueprint` for any blueprint without touching their window.',
  ],
  [
    'kelm_open_blueprint',
    '`kelm_open_blueprint` is not available. To look at a blueprint, call `studio_render_blueprint` with its guid. To show the operator something in their own window, call `studio_screenshot_blueprint` with the block guids and `select: true`.',
  ],
  [
    'current_cluster',
    '`current_cluster` is not available and not needed. The cluster is the one named at the top of these instructions, it is already connected, and it cannot change during this session.',
  ],
  [
    'list_clusters',
    '`list_clusters` is not available. This session serves exactly one cluster. Another cluster is another Kelm Studio window.',
  ],
  [
    'use_cluster',
    '`use_cluster` is not available. This session cannot switch clusters. If the operator wants another cluster, tell them to open it in Kelm Studio.',
  ],
  [
    'scripts/auth-login.mjs',
    'Do not run `scripts/auth-login.mjs`. Signing in happens in Kelm Studio. If a tool reports no session, tell the operator to sign in to this cluster in the studio.',
  ],
  [
    'scripts/render-canvas.mjs',
    'Do not run `scripts/render-canvas.mjs` or a browser by hand. To see a canvas, call `studio_render_blueprint` (any blueprint) or `studio_screenshot_blueprint` (the window of the operator). A draft has to be staged before it can be rendered.',
  ],
  [
    'scripts/fanout-audit.mjs',
    'Do not run `scripts/fanout-audit.mjs`; there is no script runner here. Check fan-out by reading the wiring with `flow_wiring`, which shows where every out-pin lands, and look at the result with `studio_render_blueprint`.',
  ],
])

const SCRIPTS = /scripts\/[\w.-]+\.mjs|npm run [\w:-]+/gi

/** The tool names that the text mentions as whole words, in the order of the list. */
export function mentionedTools(text: string, toolNames: readonly string[]): string[] {
  const words = new Set(text.match(/[a-z0-9_]+/g))
  return toolNames.filter((name) => words.has(name))
}

export const mentionedScripts = (text: string): string[] => [
  ...new Set((text.match(SCRIPTS) ?? []).map((script) => script.toLowerCase())),
]

/** Notes on what the text mentions and this surface doesn't offer, in the order of the table. */
export function notesFor(text: string, surface: Surface): string[] {
  const keys = [...INSTRUCTION_TABLE.keys()]
  const named = new Set([...mentionedScripts(text), ...mentionedTools(text, keys)])
  const notes = keys.filter((key) => named.has(key)).map((key) => INSTRUCTION_TABLE.get(key)!)
  const refused = surface === 'chat' ? mentionedTools(text, [...CHAT_REFUSED.keys()]) : []
  return [...notes, ...refused.map((name) => `\`${name}\` is not available. ${CHAT_REFUSED.get(name)}`)]
}

/** The notes to put before an instruction, which itself is served as it was written. Empty: there are none. */
export function studioNote(text: string, surface: Surface): string {
  const notes = notesFor(text, surface)
  if (!notes.length) return ''
  const lines = notes.map((note) => `- ${note}`)
  return ['Studio notes for the instruction below. Where they differ from it, these win:', '', ...lines, '', ''].join(
    '\n',
  )
}

/** The tools and scripts that the text mentions, but that are neither served nor explained in the table. */
export const unmapped = (text: string, toolNames: readonly string[], isServed: (name: string) => boolean): string[] =>
  [...mentionedTools(text, toolNames).filter((name) => !isServed(name)), ...mentionedScripts(text)].filter(
    (name) => !INSTRUCTION_TABLE.has(name),
  )
