import type { Channels } from './channels'
import { createLogs, type Logs } from './logs'
import { resources } from './resources'
import type { User } from './resources/users'
import { createRouter } from './routes'
import { fill } from './seed'
import type { Profile } from './seed/profiles'
import { createStore, type Collection, type Store } from './store'
import { createTokens, type Tokens } from './tokens'
import { createTraffic, type Traffic } from './traffic'

/** The addresses of the cluster, and of a studio that it can show, as a browser finds them. */
export interface Origins {
  cluster: string
  studio: string
}

/** One cluster as its resources see it. A reset throws it away and makes the next one. */
export interface Cluster {
  readonly profile: Profile
  readonly origins: Origins
  readonly store: Store
  /** Now, in milliseconds. */
  readonly now: () => number
  readonly users: Collection<User>
  readonly tokens: Tokens<User>
  readonly channels: Channels
  readonly logs: Logs
  readonly traffic: Traffic
  /** The codes that the provider's page gave out and nobody has used yet. */
  readonly oauthCodes: Set<string>
  /** Answers that tests have chosen: parts of the info document, and the offer to restore an account's own rights. */
  readonly played: {
    info: object
    restorePlan: { plan?: unknown; refuse?: string }
    /** How the next upgrade ends, and how long each of its steps takes. */
    upgrade: { ends?: string; pace?: number }
  }
  /** Says goodbye to every page, and takes no connection for so many milliseconds. */
  goDown(ms: number): void
  /** Registers what has to end with the cluster. */
  onEnd(stop: () => void): void
}

export interface ClusterOptions {
  profile: Profile
  seed: string
  origins: Origins
  now: () => number
  channels: Channels
  goDown: Cluster['goDown']
}

export function openCluster({ profile, seed, origins, now, channels, goDown }: ClusterOptions) {
  const secret = `${seed}/${profile.host}`
  const store = createStore({ seed: secret, now })
  const users = store.collection<User>('users', { revisions: true })
  const traffic = createTraffic()
  const ends: (() => void)[] = [() => traffic.quiet(true)]
  const cluster: Cluster = {
    profile,
    origins,
    store,
    now,
    users,
    tokens: createTokens(secret, users.all),
    channels,
    logs: createLogs(now),
    traffic,
    oauthCodes: new Set(),
    played: { info: {}, restorePlan: {}, upgrade: {} },
    goDown,
    onEnd: (stop) => void ends.push(stop),
  }
  // The resources come first: they make their collections with their options, and those are filled here.
  const match = createRouter(resources.map((resource) => resource(cluster)))
  fill(cluster)
  return { cluster, match, end: () => ends.forEach((stop) => stop()) }
}
