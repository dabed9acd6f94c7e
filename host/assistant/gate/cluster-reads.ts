import { fieldsOf, isObject, listOf, recordsIn, textOf } from '#libs/values'
import type { AgentHost } from '../../agents/process/types'
import type { Draft } from './asked-calls'
import {
  adoptableGuids,
  draftFingerprint,
  ownAgentTag,
  publishCounts,
  type PublishCounts,
  contentsOf,
  revisionsOf,
  stagedGuids,
} from './draft-fingerprint'
import type { GateOptions } from './gate'
import type { Grant } from './grants'
import { calledFrom, graphTypes, publishedBlocks } from './outbound'
import { jsonOf } from './runs'

interface Reads extends Pick<
  GateOptions,
  'graphOf' | 'blockNames' | 'draftOf' | 'publishFacts' | 'laneFacts' | 'adoptable'
> {
  /** What this very conversation has staged; null: that can't be read. */
  draftCounts(grant: Grant, blueprint: string): Promise<OwnCounts | null>
}

export interface OwnCounts extends PublishCounts {
  /** Somebody else has published, discarded or changed something that it had staged. */
  taken: boolean
  /** The blueprint is removed, and all drafts with it. */
  gone: boolean
}

const NOTHING: Record<string, unknown> = {}
const capitalized = (name: string): string => name.charAt(0).toUpperCase() + name.slice(1)

/** What the gate decides by is read from the cluster, as the conversation itself sees it, and never told by a model. */
export function createClusterReads({
  agentHost,
  workspaceFor,
  usernameOf,
  now = Date.now,
}: {
  agentHost: Pick<AgentHost, 'callTool'>
  workspaceFor(conversation: string): string
  usernameOf(cluster: string): string | null
  now?: () => number
}): Reads {
  async function ask({ cluster, conversation }: Grant, name: string, args: object): Promise<Record<string, unknown>> {
    const context = { surface: 'chat', roots: [workspaceFor(conversation)], conversation } as const
    const said = jsonOf(await agentHost.callTool(cluster, name, args, context))
    return fieldsOf(said)
  }
  const blocksOf = (grant: Grant, guid: string) => ask(grant, 'get_blueprint_actions', { guid })

  /** What a run for real goes through: these blocks, and those of all blueprints whose functions they call. */
  async function withCalled(grant: Grant, blueprint: string, own: unknown[]): Promise<unknown[]> {
    const read = new Map([[blueprint, own]])
    for (const blocks of read.values())
      for (const called of calledFrom(blocks))
        if (!read.has(called)) read.set(called, publishedBlocks(listOf((await blocksOf(grant, called)).actions)))
    return [...read.values()].flat()
  }

  async function stagedOn(grant: Grant, blueprintGuid: string): Promise<unknown[] | null> {
    const { staged } = await ask(grant, 'staged_status', { blueprintGuid })
    return Array.isArray(staged) ? staged : null
  }
  async function ownCounts(grant: Grant, blueprintGuid: string): Promise<OwnCounts | null> {
    const { staged, taken, gone } = await ask(grant, 'staged_status', { blueprintGuid })
    if (gone === true) return { ...publishCounts([]), taken: true, gone }
    if (!Array.isArray(staged)) return null
    return { ...publishCounts(staged), taken: Array.isArray(taken) && taken.length > 0, gone: false }
  }
  const tagOn = ({ cluster }: Grant) => ownAgentTag(usernameOf(cluster))

  return {
    async graphOf(grant, blueprint, starts, isForReal = false) {
      const { actions, total } = await blocksOf(grant, blueprint)
      if (!Array.isArray(actions) || (typeof total === 'number' && total > actions.length)) return null
      if (!isForReal) return { types: graphTypes(actions, starts), revisions: revisionsOf(actions) }
      const run = publishedBlocks(actions)
      return { types: graphTypes(run, starts), revisions: contentsOf(await withCalled(grant, blueprint, run)) }
    },

    async blockNames(grant, blueprint, blocks, areDrafts) {
      const { actions } = await blocksOf(grant, blueprint)
      const own = recordsIn(actions)
        .filter(({ _meta }) => isObject(_meta) && blocks.includes(_meta.guid))
        .map((block) => (areDrafts ? { ...block, ...fieldsOf(block.unsaved) } : block))
      const givenName = ({ label, event }: Record<string, unknown>) => textOf(label) || textOf(event)
      const types = own.filter((block) => !givenName(block)).map(({ type }) => textOf(type))
      const { schemas } = types.length ? await ask(grant, 'get_block_schema', { types }).catch(() => NOTHING) : NOTHING
      const titles = new Map(recordsIn(schemas).map(({ type, text }) => [type, textOf(text)]))
      const typeName = ({ type }: Record<string, unknown>) => titles.get(type) || textOf(type).replaceAll('_', ' ')
      return own.map((block) => givenName(block) || capitalized(typeName(block))).join(', ')
    },

    async draftOf(grant, blueprint): Promise<Draft> {
      const staged = await stagedOn(grant, blueprint)
      const { actions } = staged ? await blocksOf(grant, blueprint) : {}
      const prints = draftFingerprint(actions, staged)
      // Like no other, so that it is never the draft that somebody said yes to.
      if (!prints) return { prints: [`unreadable-${now()}`], revisions: null }
      return { prints, revisions: revisionsOf(actions, stagedGuids(actions)) }
    },

    async publishFacts(grant, blueprint) {
      const staged = await stagedOn(grant, blueprint)
      return staged ? publishCounts(staged, tagOn(grant)) : { readable: false }
    },

    draftCounts: ownCounts,
    laneFacts: async (grant, blueprint) => (await ownCounts(grant, blueprint)) ?? { readable: false },

    async adoptable(grant, blueprint) {
      const staged = await stagedOn(grant, blueprint)
      return staged && adoptableGuids(staged, tagOn(grant))
    },
  }
}
