import { randomBytes } from 'node:crypto'
import { tokensMatch } from '../../agents/mcp/guards'

const TOKEN_BYTES = 32

/** Who calls a tool: one conversation, on one cluster. */
export interface Grant {
  readonly conversation: string
  readonly cluster: string
}

/**
 * The tokens with which engines call the studio's tools, one for each conversation. They live in memory and in the
 * environment of the engine alone, and end with it.
 */
export function createGrants({ random = (bytes: number): string => randomBytes(bytes).toString('hex') } = {}) {
  const grants = new Map<string, Grant>()

  function revokeAll(isGone: (grant: Grant) => boolean): boolean {
    const gone = [...grants].filter(([, grant]) => isGone(grant))
    for (const [token] of gone) grants.delete(token)
    return gone.length > 0
  }
  const revoke = (conversation: string): boolean => revokeAll((grant) => grant.conversation === conversation)

  return {
    issue(conversation: string, cluster: string): string {
      revoke(conversation)
      const token = random(TOKEN_BYTES)
      grants.set(token, Object.freeze({ conversation, cluster }))
      return token
    },
    resolve(presented: unknown): Grant | null {
      let found: Grant | null = null
      // Always all of them: how long it takes tells nothing about a wrong guess.
      for (const [token, grant] of grants) if (tokensMatch(presented, token)) found = grant
      return found
    },
    /** At once, whatever the engine still sends. */
    revoke,
    revokeCluster: (cluster: string): boolean => revokeAll((grant) => grant.cluster === cluster),
    count: (): number => grants.size,
  }
}

export type Grants = ReturnType<typeof createGrants>
