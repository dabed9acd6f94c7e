import type { AssistantEvent } from '#libs/assistant/events'
import { basename, dirname } from 'node:path'
import { vi } from 'vitest'
import type { AgentHost, ToolDefinition } from '../../agents/process/types'
import { recordingLog } from '../../lib/test-tools'
import type { Engine, SessionOptions, TurnContext } from '../engines/contract'
import { textResult } from '../gate/runs'
import { createAssistant, type AssistantOptions } from './assistant'
import type { EngineEntry } from './engine-choice'
import { route } from './test-route'

export const CLUSTER = 'a.example'
export const guid = (letter: string): string => `${letter.repeat(64)}a00`

const TOOLS: ToolDefinition[] = ['stage_flow', 'publish_staged'].map((name) => ({
  name,
  description: '',
  inputSchema: {
    type: 'object',
    properties: { blueprintGuid: {}, expect_cluster: {}, confirm_prod: {}, expected_update_hashes: {} },
  },
}))

export interface Turn {
  conversation: string
  text: string
  context: TurnContext
  preamble: string
  /** False: the turn was stopped, or the process. */
  goesOn(): boolean
  say(text: string): void
  /** Answers a refusal as its sentence. */
  call(name: string, args: object): Promise<string>
}

/** A cluster, a disk and an operator, which outlive the studio. `soon`: how long everything takes. */
export function createWorld(soon: <T>(value: T) => Promise<T> = async (value) => value) {
  const stored = new Map<string, string>()
  /** Who has staged something, by blueprint. */
  const staged = new Map<string, Set<string>>()
  /** The same, also after somebody else has ended it. */
  const known = new Set<string>()
  /** Blueprints that are not there any more. */
  const removed = new Set<string>()
  const engines = new Map<string, () => void>()
  const events: AssistantEvent[] = []
  const world = {
    stored,
    staged,
    removed,
    /** Those that run, by conversation, and what makes them die by themselves. */
    engines,
    events,
    /** What an engine does with a message. */
    play: async (_turn: Turn): Promise<void> => {},
    /** Fails: the engine can't be started. */
    spawn: (_conversation: string): void => {},
    /** False: the engine doesn't take the message. */
    takes: (_text: string): boolean => true,
    /** Fails: the cluster is away. */
    reach: (_tool: string, _grant: { conversation: string; blueprint: string }): void => {},
    hear: (_event: AssistantEvent): void => {},
    /** The operator's answer; null: they think about it. */
    decide: (_kind: string): object | boolean | null => true,
    settings: { assistantEngine: 'claude' } as Record<string, unknown>,
    openStudio,
  }

  const agentHost: Pick<AgentHost, 'listTools' | 'callTool' | 'endConversation'> = {
    listTools: async () => soon(TOOLS),
    endConversation: async () => soon(true),
    async callTool(_, name, args, context) {
      const { blueprintGuid, guid: asked } = args as Record<string, string>
      const [conversation, blueprint] = [context!.conversation!, (blueprintGuid ?? asked)!]
      world.reach(name, { conversation, blueprint })
      if (removed.has(blueprint)) return textResult('{"ok":false,"error":"Not there.","gone":true}')
      const own = staged.get(blueprint) ?? new Set()
      const work = `${conversation} ${blueprint}`
      if (name === 'stage_flow') {
        staged.set(blueprint, own.add(conversation))
        known.add(work)
      }
      if (name === 'publish_staged') {
        own.delete(conversation)
        known.delete(work)
      }
      const blocks = [...own].map((by) => ({
        guid: by,
        mine: by === conversation,
        _meta: { guid: by, update_hash: by },
      }))
      await soon(null)
      const taken = known.has(work) && !own.has(conversation) ? [conversation] : []
      if (name === 'staged_status') return textResult(JSON.stringify({ staged: blocks, taken }))
      if (name !== 'get_blueprint_actions') return textResult('{"ok":true}')
      return textResult(JSON.stringify({ actions: blocks.map((block) => ({ ...block, unsaved: {} })) }))
    },
  }

  const engine = {
    id: 'claude',
    perTurnChoice: false,
    defaults: { model: null, effort: null },
    fileTools: 'own',
    session({ workspace, preamble, on }: SessionOptions) {
      const conversation = basename(dirname(workspace))
      const grant = { conversation, cluster: CLUSTER }
      let turn = 0
      let isAlive = false
      function endTurn(of: number, ok: boolean) {
        if (of !== turn || !isAlive) return
        turn++
        on.events([{ type: 'turn-done', ok, stopped: !ok }])
      }
      function die() {
        if (!isAlive) return
        isAlive = false
        engines.delete(conversation)
        on.exit(0)
      }
      return {
        start() {
          world.spawn(conversation)
          isAlive = true
          engines.set(conversation, die)
        },
        send(text: string, context: TurnContext = {}) {
          if (!world.takes(text)) return false
          const own = ++turn
          const work = async () => {
            await soon(null)
            on.verified({ model: 'Model', effort: null })
            await world.play({
              conversation,
              text,
              context,
              preamble,
              goesOn: () => isAlive && own === turn,
              say: (said) => on.events([{ type: 'text', text: said }]),
              call: (name, args) =>
                route.callTool(grant, name, args).then(
                  ({ content }) => (content[0] as { text: string }).text,
                  (error: Error) => error.message,
                ),
            })
            await soon(null)
            endTurn(own, true)
          }
          void work()
          return true
        },
        interrupt() {
          const own = turn
          void soon(null).then(() => endTurn(own, false))
          return true
        },
        kill() {
          void soon(null).then(die)
        },
      }
    },
  } as unknown as Engine
  const entry = {
    engine,
    setup: {
      engine: () => soon({ path: '/engine', version: '1' }),
      status: async () => ({ state: 'ready' }),
      forgetSignIn() {},
    },
    catalog: { list: async () => [], current: () => [], known: () => true },
  } as unknown as EngineEntry

  /** Another run of the studio. */
  function openStudio(changed: Partial<AssistantOptions> = {}) {
    const assistant = createAssistant({
      agentHost: agentHost as AgentHost,
      engines: [entry],
      settings: { get: (key) => world.settings[key], set: () => true },
      spawn: vi.fn(),
      parentEnv: {},
      pluginDir: '/nowhere/plugin',
      instructionNotes: '',
      appVersion: '1',
      clusterDirFor: (cluster) => `/nowhere/${cluster}`,
      userOf: () => ({ user: 'ann', username: 'ann' }),
      broadcast(_, event) {
        events.push(event)
        world.hear(event)
        if (event.type !== 'approval-needed') return
        const { id, digest, kind } = event.approval
        const said = world.decide(kind)
        if (said !== null) void soon(null).then(() => assistant.answer(id, digest, said !== false, said))
      },
      toolListFor: () => null,
      refreshToolList: async () => true,
      listUpdates: false,
      beforeWrite: async () => soon(undefined),
      attachments: { place: () => ({ files: [], spend() {}, takeBack() {} }) },
      blueprintTitle: async () => soon('Orders'),
      recordFiles: {
        mkdir() {},
        writeFile: (path, text) => void stored.set(path, text),
        readFile: (path) => stored.get(path)!,
        readdir: () => [...stored.keys()].map((path) => basename(path)),
        remove: (path) => void stored.delete(path),
      },
      files: { mkdir: async () => soon(undefined), remove: async () => soon(undefined) },
      log: recordingLog(),
      ...changed,
    })
    return assistant
  }
  return world
}

export type World = ReturnType<typeof createWorld>

/** The events of a type, in the order in which windows heard them. */
export const heard = <Type extends AssistantEvent['type']>({ events }: Pick<World, 'events'>, type: Type) =>
  events.filter((event): event is Extract<AssistantEvent, { type: Type }> => event.type === type)
