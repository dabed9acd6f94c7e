import { fieldsOf, messageOf } from '#libs/values'
import { batchRefusalFor, refusalFor } from '../tools/tool-policy'
import type { AgentReply, ToolDefinition, ToolResult } from './types'

/**
 * Answers what the host asks of the agent process. Whatever goes wrong becomes a reply too: the host can't tell a
 * silent agent from a stuck one.
 */
export function createAnswers<Tool extends ToolDefinition>({
  toolSets,
  callTool,
  post,
}: {
  toolSets: { toolsFor(conversation?: unknown): readonly Tool[]; forget(conversation: unknown): boolean }
  callTool(tools: readonly Tool[], name: string, args: object, signal: AbortSignal): Promise<ToolResult>
  /** Fails when the reply can't be copied. */
  post(reply: AgentReply): void
}): (message: unknown) => Promise<void> {
  const running = new Map<unknown, AbortController>()

  const call = async ({ id, name, args, conversation }: Record<string, unknown>): Promise<ToolResult> => {
    // Refused tools aren't in the list, but not every caller has asked for that.
    const refusal = refusalFor(name) ?? batchRefusalFor(name, args)
    if (refusal !== null) throw new Error(refusal)
    const control = new AbortController()
    running.set(id, control)
    try {
      return await callTool(toolSets.toolsFor(conversation), name as string, (args ?? {}) as object, control.signal)
    } finally {
      running.delete(id)
    }
  }

  const answerTo = async (message: Record<string, unknown>) => {
    switch (message.kind) {
      case 'list': {
        const tools = toolSets.toolsFor()
        return { tools: tools.map(({ name, description, inputSchema }) => ({ name, description, inputSchema })) }
      }
      case 'call':
        return { result: await call(message) }
      case 'forget':
        return { forgotten: toolSets.forget(message.conversation) }
      default:
        throw new Error(`unknown message kind: ${String(message.kind)}`)
    }
  }

  return async (message) => {
    const request = fieldsOf(message)
    const { id, kind } = request
    if (kind === 'cancel') return running.get(request.target)?.abort()
    let reply: AgentReply
    try {
      reply = { id, ok: true, ...(await answerTo(request)) }
    } catch (error) {
      reply = { id, ok: false, error: messageOf(error) }
    }
    try {
      post(reply)
    } catch (error) {
      // A plain failure would tempt the caller to repeat a write that has happened.
      const landed = 'the tool ran and its effects landed, but its result could not be sent back: '
      post({ id, ok: false, error: (kind === 'call' ? landed : '') + messageOf(error) })
    }
  }
}
