import { fullToken } from '#libs/full-token'
import type { SessionRecord } from '#libs/records'
import { isObject, messageOf } from '#libs/values'
import { ClusterRest, NoAnswerError, type ClusterRestClient } from '../cluster/cluster-rest'
import { forgetCluster, rememberCluster } from '../window/desktop'
import { EntityStore } from './entity-store'
import { eventhub, type Eventhub } from '../events/hub'
import { LastUsers } from './last-users'
import { Logger } from '../events/logger'
import { SessionStore } from './session-store'
import { TOKEN_KEY, WindowStorage } from './window-token'

export interface UserRecord {
  username?: string
  firstname?: string
  lastname?: string
  settings?: readonly { key: string; value?: unknown }[]
  /** The scopes of the token; absent when the cluster did not say. */
  scope?: string[]
  extended_scope?: string[]
  _meta?: { guid?: string; entity?: number }
  [field: string]: unknown
}

/** The token belongs to another user than expected. */
export class AnotherUserError extends Error {}

export interface AuthOptions {
  rest: ClusterRestClient
  hub: Pick<Eventhub, 'emit'>
  sessions: Pick<typeof SessionStore, 'get' | 'save' | 'remove'>
  /** The known clusters. */
  clusters: { remember(host: string): Promise<void>; forget(host: string): Promise<void> }
  /** The last user of each cluster. */
  lastUsers: Pick<typeof LastUsers, 'note' | 'find' | 'forget'>
  storage(): Pick<Storage, 'getItem' | 'setItem' | 'removeItem'> &
    Partial<Pick<typeof WindowStorage, 'forgetPages' | 'open'>>
  /** Part of the host names of the demo clusters; empty if there are none. */
  demoHost: string
}

const HOST_KEY = 'access_token_host'
const USER_KEY = 'access_token_user'
const ENTITY = 1

const log = new Logger('Auth')

const isSameHost = (a: string, b: string): boolean => a.toLowerCase() === b.toLowerCase()
const isAnother = (one: UserRecord | null | undefined, other: UserRecord): boolean =>
  Boolean(one?._meta?.guid && other._meta?.guid) && one?._meta?.guid !== other._meta?.guid

export function createAuth({ rest, hub, sessions, clusters, lastUsers, storage, demoHost }: AuthOptions) {
  let token: string | null = null
  /** The cluster that gave the token, and the only one that ever sees it. */
  let tokenHost = ''
  let access = new Map<string, boolean>()

  const hasSetting = (...keys: string[]): boolean =>
    auth.user?.settings?.some(({ key, value }) => keys.includes(key) && value === 'on') ?? false

  /** The returned function throws if the window's token has changed since. */
  function whileSignedIn(): () => void {
    const asked = token
    return () => {
      if (token !== asked) throw new NoAnswerError()
    }
  }

  function takeUser(user: UserRecord): UserRecord {
    EntityStore.set(user._meta)
    access = new Map()
    const isSame = auth.idOf(auth.user) === auth.idOf(user)
    if (!isSame && auth.isAnothers({ host: tokenHost, username: user.username ?? '' })) storage().forgetPages?.()
    auth.user = user
    auth.authenticated = true
    storage().setItem(USER_KEY, JSON.stringify([tokenHost.toLowerCase(), user.username]))
    hub.emit('user', user)
    return user
  }

  /** Renames the saved session along with its user: under the old name it would count as somebody else's. */
  async function renameSession({ username }: UserRecord): Promise<void> {
    const saved = await sessions.get(tokenHost)
    if (saved && fullToken(saved.token) === token && saved.username !== username)
      await auth.saveCurrentSession(tokenHost)
  }

  function keepUser(user: UserRecord): UserRecord {
    lastUsers.note(tokenHost, user)
    takeUser(user)
    renameSession(user).catch((error: unknown) => log.warn('Could not rename the session:', messageOf(error)))
    return user
  }

  const auth = {
    user: null as UserRecord | null,
    authenticated: false,
    get access_token(): string | null {
      return token
    },
    entity: () => ENTITY,

    /**
     * The token for requests to a host. While the window points at another cluster than the token's, with no new token
     * yet, requests fail instead of showing it there.
     */
    tokenFor(host: string): string | null {
      if (token === null || !host) return null
      if (!isSameHost(tokenHost, host)) throw new NoAnswerError()
      return token
    },

    setAccesstoken(text: string, host = rest.customHost): void {
      token = fullToken(text)
      tokenHost = host
      storage().setItem(TOKEN_KEY, token)
      storage().setItem(HOST_KEY, host)
    },

    /** The token for the window's cluster. An earlier page of the window, or the window's opener, may have set it. */
    getAccesstoken(): string | false {
      const isHere = (host: string | null) => host !== null && isSameHost(host, rest.customHost)
      const stored = storage().getItem(TOKEN_KEY)
      if (stored && stored !== token && isHere(storage().getItem(HOST_KEY))) auth.setAccesstoken(stored)
      return token !== null && isHere(tokenHost) ? token : false
    },

    /** The token that an earlier page of the window had for the cluster. */
    async findToken(host: string): Promise<string | null> {
      await storage().open?.()
      return isSameHost(storage().getItem(HOST_KEY) ?? '', host) ? storage().getItem(TOKEN_KEY) : null
    },

    /** Was somebody else signed in to the cluster in this window? Their place must not be taken unasked. */
    isAnothers({ host, username }: Pick<SessionRecord, 'host' | 'username'>): boolean {
      const [onHost, user]: unknown[] = JSON.parse(storage().getItem(USER_KEY) ?? '[]')
      return onHost === host.toLowerCase() && Boolean(user && username) && user !== username
    },

    removeAccesstoken(): void {
      token = null
      tokenHost = ''
      storage().removeItem(TOKEN_KEY)
      storage().removeItem(HOST_KEY)
    },

    /** Reads the signed-in user, who has to be `as` if that is given: another cluster may have come to the address. */
    async getUser(as?: UserRecord | null): Promise<UserRecord> {
      const stillSignedIn = whileSignedIn()
      if (!auth.authenticated) hub.emit('signing-in')
      const [user, granted] = await Promise.all([
        rest.request('GET', 'users/me'),
        rest.request('GET', 'auth/token').catch(() => null),
      ])
      if (!isObject(user)) throw new Error('The signed-in user is no JSON record')
      // A sign-out or another sign-in in the meantime decides who the window belongs to.
      stillSignedIn()
      if (isAnother(as, user)) throw new AnotherUserError()
      if (isObject(granted) && Array.isArray(granted.scopes)) user.scope = granted.scopes
      else delete user.scope
      if (!Array.isArray(user.settings)) delete user.settings
      return keepUser(user)
    },

    /** Takes over the user's name from any answer that holds it, since they may have been renamed. */
    noteName({ username, _meta }: UserRecord): void {
      const { user } = auth
      const isSame = user?._meta?.guid !== undefined && user._meta.guid === _meta?.guid
      if (isSame && username && user.username !== username) keepUser({ ...user, username })
    },

    /**
     * Keeps the last user signed in, with their rights, while the cluster doesn't answer. False if the saved session is
     * not theirs.
     */
    stayUser({ host, username }: Pick<SessionRecord, 'host' | 'username'>): boolean {
      const user = username ? lastUsers.find(host) : null
      if (user?.username !== username) return false
      takeUser(user)
      return true
    },

    /** Identifies a user. Names alone can be the same on several clusters. */
    idOf: (user: UserRecord | null): string => user?._meta?.guid ?? user?.username ?? '',

    removeUser(): void {
      auth.user = {}
    },

    login(): void {
      auth.authenticated = true
    },

    /** Does one of the user's settings allow it? */
    hasAccessTo(key: string): boolean {
      if (!auth.user?.settings) return false
      const answer = access.get(key) ?? hasSetting('is_root_user', key)
      access.set(key, answer)
      return answer
    },

    isDemo: (): boolean =>
      demoHost !== '' && rest.customHost.includes(demoHost) && !hasSetting('setting_run_production'),

    /** Takes a cluster's error code, or the error that carries it. */
    isDeadTokenError(error: unknown): boolean {
      const code = error instanceof Error ? error.message : error
      return code === 'INVALID_ACCESS_TOKEN' || code === 'TOKEN_EXPIRED'
    },

    async saveCurrentSession(host: string): Promise<void> {
      if (!host || !auth.user) return
      const { username = '', _meta } = auth.user
      const session = { host, username, user: _meta?.guid, token: token ?? '' }
      const saved = await sessions.save(session)
      if (saved) {
        await clusters.remember(host)
        hub.emit('session:saved', session)
      } else log.warn(`Could not persist the session for ${host} — it will not be remembered.`)
    },

    /**
     * Signs the window out and removes its session from the saved ones. Only a deliberate sign-out passes `forget`: it
     * also deletes the cluster's Assistant conversations, which must outlive a token that merely expired, and signs the
     * user's other windows out.
     */
    async logout({ forget = false } = {}): Promise<void> {
      const host = tokenHost || rest.customHost
      const [ended, username] = [token, auth.user?.username ?? '']
      auth.authenticated = false
      const saved = await sessions.get(host).catch(() => null)
      // Somebody else's, or a newer one of the same user, goes on.
      if (!saved || fullToken(saved.token) === ended || (forget && saved.username === username)) {
        lastUsers.forget(host)
        await sessions.remove(host, forget)
      }
      await clusters.forget(host)
      if (forget) hub.emit('session:ended', { host, username })
      auth.leave()
    },

    /** Signs out a window that stays on its page. The page can be read, but nothing is done in the user's name. */
    suspend(): void {
      auth.authenticated = false
      auth.removeAccesstoken()
    },

    /** Signs this window out, and nothing else. */
    leave(): void {
      auth.authenticated = false
      auth.removeUser()
      auth.removeAccesstoken()
      hub.emit('show-login')
    },

    async checkLoggedIn(): Promise<boolean> {
      await storage().open?.()
      if (!auth.getAccesstoken()) return false
      try {
        await auth.getUser()
        return true
      } catch (error) {
        if (auth.isDeadTokenError(error)) auth.removeAccesstoken()
        return false
      }
    },
  }

  rest.useTokens(auth.tokenFor)
  return auth
}

export type AuthClient = ReturnType<typeof createAuth>

export const Auth = createAuth({
  rest: ClusterRest,
  hub: eventhub,
  sessions: SessionStore,
  clusters: { remember: (host) => rememberCluster(host), forget: forgetCluster },
  lastUsers: LastUsers,
  storage: () => WindowStorage,
  demoHost: import.meta.env.VITE_DEMO_HOST ?? '',
})
