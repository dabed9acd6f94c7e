import type { ToolResult } from '../../agents/process/types'
import type { Grant } from '../gate/grants'

type CallTool = (grant: Grant, name: string, args: unknown) => Promise<ToolResult>

/** Where a test's engines call their tools. */
export const route: { callTool: CallTool } = { callTool: async () => ({ content: [] }) }

/** In place of the module './route': the same door without a connection. */
export function createRoute({ callTool }: { callTool: CallTool }) {
  route.callTool = callTool
  return {
    start: async () => true,
    url: () => 'http://127.0.0.1:1/chat',
    stop: async () => {},
    stopIfIdle: async () => {},
  }
}
