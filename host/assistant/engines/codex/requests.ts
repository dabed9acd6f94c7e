import { fieldsOf } from '#libs/values'
import { sourceFileInside } from '../../../agents/process/path-pins'
import type { PinFiles } from '../../../agents/process/path-pins'
import { pathsFor } from '../../../agents/process/path-forms'
import type { Fields } from '../records'
import { SERVER } from './wire'

// Codex asks before it changes a file or calls a tool, and waits. There is no shell, and no answer lets anything into
// one.

export interface RequestContext {
  workspace: string
  /** What a change of files has named so far. */
  changesOf(itemId: unknown): readonly unknown[] | null
}

interface Place {
  workspace: string
  files?: PinFiles
  platform?: NodeJS.Platform
}

interface Answers {
  no: object
  yes?: object
  /** Whether it can be yes. */
  isAllowed?(params: Fields, context: RequestContext): boolean
}

/** All that the studio has an answer for. */
export const ANSWERS: ReadonlyMap<string, Answers> = new Map<string, Answers>([
  [
    'item/fileChange/requestApproval',
    {
      no: { decision: 'decline' },
      yes: { decision: 'accept' },
      // With a folder to write to from then on, it would reach beyond the files that are judged.
      isAllowed: ({ itemId, grantRoot }, context) =>
        (grantRoot === undefined || grantRoot === null) && mayChange(context.changesOf(itemId), context),
    },
  ],
  [
    'mcpServer/elicitation/request',
    {
      no: { action: 'decline', content: null },
      yes: { action: 'accept', content: null },
      // A call of the studio's own tools, where the studio judges it.
      isAllowed: ({ serverName, _meta }) =>
        serverName === SERVER && fieldsOf(_meta).codex_approval_kind === 'mcp_tool_call',
    },
  ],
  ['item/commandExecution/requestApproval', { no: { decision: 'decline' } }],
  ['item/permissions/requestApproval', { no: { permissions: {}, scope: 'turn' } }],
  [
    'item/tool/call',
    { no: { success: false, contentItems: [{ type: 'inputText', text: 'This tool is not available here.' }] } },
  ],
  // Older ways to ask the same.
  ['execCommandApproval', { no: { decision: 'denied' } }],
  ['applyPatchApproval', { no: { decision: 'denied' } }],
])

/** Only sources of blueprints in the conversation's folder may come or change, and none may go. */
export function mayChange(
  changes: readonly unknown[] | null,
  { workspace, files, platform = process.platform }: Place,
): boolean {
  if (changes === null || changes.length === 0) return false
  const root = platform === 'win32' ? /^[a-z]:\\/i : /^\//
  return changes.map(fieldsOf).every(({ path, kind }) => {
    const { type, move_path } = fieldsOf(kind)
    return (
      typeof path === 'string' &&
      root.test(path) &&
      // Codex writes to the path as it is spelt: no other spelling may stand for the one that is judged.
      pathsFor(platform).normalize(path) === path &&
      (type === 'add' || type === 'update') &&
      (move_path === undefined || move_path === null) &&
      sourceFileInside(path, [workspace], files, platform) !== null
    )
  })
}
