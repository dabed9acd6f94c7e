import { fieldsOf, isObject, messageOf, textOf } from '#libs/values'
import type { ToolDefinition, ToolResult } from '../process/types'

/** The newest first. For a server of tools the versions differ in the handshake alone. */
export const SUPPORTED_PROTOCOL_VERSIONS: readonly string[] = ['2025-11-25', '2025-06-18', '2025-03-26', '2024-11-05']
export const LATEST_PROTOCOL_VERSION = SUPPORTED_PROTOCOL_VERSIONS[0]!

export const PARSE_ERROR = -32700
const INVALID_REQUEST = -32600
const METHOD_NOT_FOUND = -32601
const INVALID_PARAMS = -32602
const INTERNAL_ERROR = -32603

/** A document that a client can read. */
export interface Resource {
  uri: string
  name: string
  description: string
  mimeType: string
}
export interface ResourceText {
  uri: string
  mimeType: string
  text: string
}
export interface Knowledge {
  list(): Resource[]
  read(uri: unknown): ResourceText | null
}

export interface Prompt {
  name: string
  description: string
}
export interface PromptMessages {
  description: string
  messages: { role: 'user'; content: { type: 'text'; text: string } }[]
}
export interface PromptSource<Subject> {
  list(): Prompt[]
  get(name: unknown, subject: Subject): PromptMessages | null
  /** Why a prompt is not served, and what to do instead. */
  refusalFor(name: unknown): string | null
}

export interface ProtocolOptions<Subject> {
  listTools(subject: Subject): Promise<unknown>
  callTool(subject: Subject, name: string, args: unknown): Promise<ToolResult>
  serverInfo: { name: string; version: string }
  /** The text that the model gets when its client connects. */
  instructionsFor?(subject: Subject): string
  knowledge?: Knowledge
  prompts?: PromptSource<Subject>
}

export type Reply =
  | { jsonrpc: '2.0'; id: unknown; result: unknown }
  | { jsonrpc: '2.0'; id: unknown; error: { code: number; message: string } }

/** A version is never refused: a client that doesn't know the answer decides for itself. */
export const negotiateVersion = (requested: unknown): string =>
  SUPPORTED_PROTOCOL_VERSIONS.find((version) => version === requested) ?? LATEST_PROTOCOL_VERSION

export const errorReply = (id: unknown, code: number, message: string): Reply => ({
  jsonrpc: '2.0',
  id,
  error: { code, message },
})

/** A request that the server can't take, as opposed to a tool that failed. */
class Refusal extends Error {
  constructor(
    readonly code: number,
    message: string,
  ) {
    super(message)
  }
}

type Method<Subject> = (subject: Subject, params: Record<string, unknown>) => unknown

/**
 * The server side of the Model Context Protocol, without its transport. It keeps nothing between messages. `subject`:
 * whom a message speaks for, as the transport found out.
 */
export function createProtocol<Subject>(options: ProtocolOptions<Subject>) {
  const { listTools, callTool, serverInfo, instructionsFor = () => '', knowledge, prompts } = options

  const methods = new Map<string, Method<Subject>>([
    [
      'initialize',
      (subject, { protocolVersion }) => ({
        protocolVersion: negotiateVersion(protocolVersion),
        capabilities: { tools: {}, ...(knowledge && { resources: {} }), ...(prompts && { prompts: {} }) },
        serverInfo,
        instructions: instructionsFor(subject),
      }),
    ],
    ['ping', () => ({})],
    [
      'tools/list',
      async (subject) => {
        const tools = await listTools(subject)
        return { tools: Array.isArray(tools) ? (tools as ToolDefinition[]) : [] }
      },
    ],
    [
      'tools/call',
      async (subject, { name, arguments: args }) => {
        if (typeof name !== 'string' || !name) throw new Refusal(INVALID_PARAMS, 'tools/call needs a tool name')
        try {
          return await callTool(subject, name, args || {})
        } catch (error) {
          // The model reads this sentence; an error of the protocol would tell its client that the server is broken.
          return { content: [{ type: 'text', text: messageOf(error) }], isError: true }
        }
      },
    ],
  ])
  if (knowledge) {
    methods.set('resources/list', () => ({ resources: knowledge.list() }))
    methods.set('resources/read', (_, { uri }) => {
      const text = knowledge.read(uri)
      if (!text) throw new Refusal(INVALID_PARAMS, `no such resource: ${textOf(uri)}`)
      return { contents: [text] }
    })
  }
  if (prompts) {
    methods.set('prompts/list', () => ({ prompts: prompts.list() }))
    methods.set('prompts/get', (subject, { name }) => {
      const prompt = prompts.get(name, subject)
      if (!prompt) throw new Refusal(INVALID_PARAMS, prompts.refusalFor(name) || `no such prompt: ${textOf(name)}`)
      return prompt
    })
  }

  /** The reply to a message; null when none is to be sent. Never fails. */
  async function handle(subject: Subject, message: unknown): Promise<Reply | null> {
    if (!isObject(message)) return errorReply(null, INVALID_REQUEST, 'expected a single JSON-RPC request object')
    const { id, method, params } = message
    // A notification is never answered, and none has an effect here.
    if (!Object.hasOwn(message, 'id')) return null
    if (typeof method !== 'string') return errorReply(id, INVALID_REQUEST, 'missing method')
    try {
      const run = methods.get(method)
      if (!run) throw new Refusal(METHOD_NOT_FOUND, `unknown method: ${method}`)
      return { jsonrpc: '2.0', id, result: await run(subject, fieldsOf(params)) }
    } catch (error) {
      return errorReply(id, error instanceof Refusal ? error.code : INTERNAL_ERROR, messageOf(error))
    }
  }
  return { handle }
}
