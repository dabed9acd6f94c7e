import { isObject } from '#libs/values'

// Tools of the AI core that expect a developer's machine, or that would undo what the studio promises: that a session's
// token lies only in the vault, and that an agent works on the one cluster it was given. No surface offers them.

/** Why a tool isn't there, in words that the caller is shown as they stand. */
export const REFUSED_TOOLS: ReadonlyMap<string, string> = new Map([
  [
    'preview_flow',
    'The flow preview starts a separate process that serves a page on the local machine. An installed studio cannot run that and has nothing equivalent to offer.',
  ],
  [
    'kelm_launch_studio',
    'Launching the studio this way starts a development server and a second desktop application from a source checkout, which an installed studio does not have. There is also no need for it: you are already connected to the running studio.',
  ],
  [
    'kelm_preview_screenshot',
    'This captures the page of a preview server that only the refused flow preview starts, so there is never anything to capture, and trying would leave a stray browser process behind.',
  ],
  [
    'current_cluster',
    'This reports the active cluster of a cluster list that Kelm Studio never creates, so it would answer that no cluster is connected while you are connected to one. Your cluster is fixed by the endpoint you connected to and is named in the instructions you were given at the start.',
  ],
  [
    'list_clusters',
    'This lists clusters from a cluster list that Kelm Studio never creates, so it would always report none. One endpoint serves exactly one cluster here; to reach another, connect to a different `/mcp/<host>`.',
  ],
  [
    'set_cluster_env',
    'This marks a saved cluster as development or production in a cluster list that Kelm Studio never creates, so there is nothing to mark. A studio session is always treated as production, and no session can lower that.',
  ],
  [
    'use_cluster',
    'Your cluster is fixed by the endpoint you connected to, so there is nothing to switch. Switching would also put a second, unencrypted copy of a session on disk. To reach another cluster, connect to a different `/mcp/<host>`.',
  ],
  [
    'kelm_status',
    'This reports the windows of a studio reached over a debug port, which an installed studio does not have, and it could show clusters this session was never given. To look at a canvas, use `studio_screenshot_blueprint` or `studio_render_blueprint`.',
  ],
  [
    'kelm_open_blueprint',
    "Drives a studio window over a debug port and screenshots it, on whichever host the caller names. That is a way to look at a cluster this session was never given, and in a packaged studio there is no debug port at all. Use studio_render_blueprint for any blueprint on this cluster, or studio_screenshot_blueprint for the operator's own window.",
  ],
  [
    'kelm_focus_action',
    'Moves a studio window over a debug port, which a packaged studio does not have. To show the operator a block, call studio_screenshot_blueprint with its guid and `select: true`.',
  ],
  [
    'kelm_screenshot',
    "Screenshots whatever a studio window reached over a debug port is showing, which may be a cluster this session was never given, and a packaged studio has no debug port. Use studio_screenshot_blueprint: it captures this cluster's window only.",
  ],
  [
    'block_impl',
    "This reads a block type's source from a checkout of the cluster server's code, which an installed studio does not have. For what a block does, use `get_block_schema`; to see one used, `find_examples`.",
  ],
  [
    'kelm_adopt_session',
    "This would save the cluster's address and token as plain text, a second and unencrypted copy of what the studio keeps encrypted. There is also nothing to adopt: you already work through the session of the running studio.",
  ],
])

export const isRefused = (name: unknown): boolean => REFUSED_TOOLS.has(name as string)

export const refusalFor = (name: unknown): string | null => REFUSED_TOOLS.get(name as string) ?? null

/** The tools that may be offered. The list that is handed in stays whole: the AI core works with it itself. */
export function filterTools<Tool extends { name: string }>(tools: readonly Tool[]): Tool[] {
  if (!Array.isArray(tools)) return []
  return tools.filter((tool) => isObject(tool) && typeof tool.name === 'string' && !isRefused(tool.name))
}

/** A batch is run by the AI core itself, which knows the refused tools too, so it is looked through beforehand. */
export function batchRefusalFor(name: unknown, args: unknown): string | null {
  if (name !== 'read_batch' || !isObject(args) || !Array.isArray(args.calls)) return null
  for (const call of args.calls) {
    const tool = isObject(call) ? call.tool : null
    const reason = refusalFor(tool)
    if (reason !== null) return `read_batch cannot run ${String(tool)} here. ${reason}`
  }
  return null
}
