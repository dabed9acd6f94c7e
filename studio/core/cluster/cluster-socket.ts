import { isLocalClusterHost } from '#libs/local-host'
import { isObject } from '#libs/values'
import { Auth, type AuthClient, type UserRecord } from '../session/auth'
import { ClusterRest, NoAnswerError, type ClusterRestClient } from './cluster-rest'
import { EntityStore } from '../session/entity-store'
import { eventhub, type Eventhub } from '../events/hub'
import { Logger } from '../events/logger'
import { goTo } from '../window/navigation'
import { leaveInterrupted } from '../session/interrupted-route'
import { endedNotice, leaveSignInNotice } from '../session/sign-in-notice'
import { openTransport, type SocketTransport } from './socket-transport'
import { typingPause } from '../keys-and-pointer/typing-pause'

export { isNoAnswer, NoAnswerError } from './cluster-rest'

export interface SocketOptions {
  rest: Pick<ClusterRestClient, 'customHost' | 'ready'>
  auth: Pick<AuthClient, 'access_token' | 'authenticated' | 'tokenFor' | 'noteName' | 'isDeadTokenError' | 'logout'>
  hub: Pick<Eventhub, 'emit' | 'on'>
  open: typeof openTransport
  /** The window's own pages. `start` is the address without a cluster; `goToStart` is false if the operator stays. */
  page: { isAtStart(): boolean; goToStart(): unknown; loadStart(): void }
}

/** A message that the cluster sends on a channel. */
export interface BroadcastMessage {
  channel_id?: string
  event?: string
  message?: unknown
  data?: unknown
  /** The progress of an upgrade, which "core_upgrade" carries beside its message. */
  type?: unknown
  status?: unknown
  /** The connection that caused the message, or "system" for what the cluster did itself. */
  websocket_id?: unknown
  /** The only connection that the message is meant for. */
  target_websocket_id?: unknown
}

interface Pending {
  method: string
  path: string
  token: string | null
  resolve(result: unknown): void
  reject(error: Error): void
}

/** How long a request waits for a connection: longer than the longest pause between two attempts to connect. */
const CONNECTED_WITHIN_MS = 60_000
/** How long a connected cluster has to reply. Requests on a lost connection fail at once. */
const ANSWERED_WITHIN_MS = 600_000
const STABLE_AFTER_MS = 10_000
const MAX_PAUSE_MS = 30_000

const log = new Logger('ws')

/**
 * The window's one live connection to its cluster.
 *
 * Every request ends. One that was sent fails with `NoAnswerError` as soon as its connection is gone. One made while
 * offline waits for the next connection to the same cluster, a minute at most, and is then sent or fails likewise. It
 * never goes to another cluster.
 */
export function createClusterSocket({ rest, auth, hub, open: openConnection, page }: SocketOptions) {
  let transport: SocketTransport | null = null
  let connectedHost = ''
  let isOpen = false
  let waiting: { resolve(connection: SocketTransport): void; reject(error: Error): void }[] = []

  const pendings = new Map<unknown, Pending>()
  let counter = 0
  let hasAuth = false
  let introduction: Promise<unknown> | null = null
  let isLeaving = false
  let reconnecting = false
  let reconnectAttempts = 0
  let stableTimer: ReturnType<typeof setTimeout> | undefined

  const socket = {
    state: undefined as 'open' | 'closed' | undefined,
    /** The cluster's id for this connection. Broadcasts carry the id of the connection that caused them. */
    websocket_id: undefined as string | undefined,

    protocol: () => (isLocalClusterHost(rest.customHost) ? 'ws:' : 'wss:'),
    port: () => (isLocalClusterHost(rest.customHost) ? ':8000/ws' : '/ws'),
    host: () => rest.customHost,
    entity: () => '1',

    async createConnection(): Promise<SocketTransport> {
      const host = rest.customHost
      if (!host) {
        log.error('ws.createConnection rejected because of undefined customHost:', host)
        throw new Error('UNDEFINED_CUSTOM_HOST')
      }
      await rest.ready()
      if (rest.customHost !== host) throw new NoAnswerError()
      auth.tokenFor(host)
      if (connectedHost !== host) {
        socket.closeConnection()
        for (const { reject } of waiting.splice(0)) reject(new NoAnswerError())
        connectedHost = host
      }
      const address = `${socket.protocol()}//${host}${socket.port()}`
      transport ??= openConnection(address, { open, data, close: lose, reconnectScheduled, quiet })
      if (isOpen) return transport
      return new Promise((resolve, reject) => waiting.push({ resolve, reject }))
    },

    /** Reports the connection as lost, since the cluster has been silent for too long. */
    giveUpWaiting(): void {
      if (!isOpen) lose()
    },

    /** Closes the connection without the events that tell of a lost one. */
    closeConnection(): void {
      transport?.destroy()
      transport = null
      dropRequests()
    },

    /** Fails with the cluster's error code as message and the fields of its refusal, or with a `NoAnswerError`. */
    async request<Result = unknown>(
      method: string | undefined,
      path: string,
      { query = {}, body = {} }: { query?: object; body?: unknown } = {},
    ): Promise<Result> {
      const connection = await within(CONNECTED_WITHIN_MS, socket.createConnection())
      const answer = new Promise<unknown>((resolve, reject) => {
        const pending = { method: method ?? 'get', path, token: auth.tokenFor(connectedHost), resolve, reject }
        const requestid = `${pendings.size}_${++counter}`
        log.debug('Requesting', pending.method, 'on', path)
        const frame = { uri: `/api/v1/${path}`, query, body, method: pending.method, requestid, ...identity() }
        if (connection.write(frame)) pendings.set(requestid, pending)
        else reject(new NoAnswerError())
      })
      return (await within(ANSWERED_WITHIN_MS, answer)) as Result
    },

    /** The cluster has to know the user of a connection before it sends the broadcasts of a channel there. */
    async preflight(): Promise<void> {
      if (isOpen && hasAuth) return
      // A page subscribes to several channels at once, and one question does for all.
      introduction ??= socket
        .request<UserRecord>('GET', 'users/me')
        .then(auth.noteName)
        .finally(() => (introduction = null))
      await introduction
      hasAuth = true
    },

    /** Subscribes the whole window, for as long as the connection lasts. Pages use `followChannel` instead. */
    async subscribe(channel: string): Promise<void | null> {
      await socket.preflight()
      return writeChannel('subscribe', channel)
    },

    async unsubscribe(channel: string): Promise<void | null> {
      if (isOpen) await socket.preflight()
      return writeChannel('unsubscribe', channel)
    },
  }

  const identity = () => ({ access_token: auth.tokenFor(connectedHost), entity: EntityStore.get() })

  function writeChannel(method: 'subscribe' | 'unsubscribe', channel: string): void | null {
    if (!isOpen || !transport?.write({ method, channel, ...identity() })) {
      log.debug(`Skipping ${method}, no live connection`)
      return null
    }
    log.info(`${method === 'subscribe' ? 'Subscribed to' : 'Unsubscribed from'} broadcasting channel`, channel)
  }

  /** Gives up the requests on the lost connection: no reply to them can come on another one. */
  function dropRequests(): void {
    isOpen = false
    for (const { reject } of pendings.values()) reject(new NoAnswerError())
    pendings.clear()
  }

  function open(): void {
    isOpen = true
    hasAuth = false
    reconnecting = false
    for (const { resolve } of waiting.splice(0)) resolve(transport!)
    log.debug('Connection opened')
    clearTimeout(stableTimer)
    stableTimer = setTimeout(() => (reconnectAttempts = 0), STABLE_AFTER_MS)
    socket.state = 'open'
    hub.emit('connection:state', 'open')
    hub.emit('site:online')
  }

  function lose(): void {
    dropRequests()
    if (socket.state === 'closed') return
    clearTimeout(stableTimer)
    log.debug('Connection closed')
    socket.state = 'closed'
    hub.emit('connection:state', 'closed')
    hub.emit('site:offline')
  }

  function reconnectScheduled(): void {
    log.debug('Scheduled a reconnect..')
  }

  /** Asks a silent cluster for a sign of life. Any answer will do, and every user gets this one. */
  function quiet(): void {
    transport?.write({ uri: '/api/v1/info', query: {}, body: {}, method: 'get', requestid: 'quiet', ...identity() })
  }

  function data(frame: Record<string, unknown>): void {
    const pending = pendings.get(frame.requestid)
    if (frame.type === '_id') {
      const previous = socket.websocket_id
      socket.websocket_id = String(frame.id)
      hub.emit('connection:socket:changed', previous, socket.websocket_id)
    } else if (pending) {
      pendings.delete(frame.requestid)
      if (frame.code === 200 || frame.code === 201) pending.resolve(frame.result)
      else refuse(pending, frame.result)
    } else if (frame.broadcast) {
      const messages = [frame.broadcast].flat().filter(isObject)
      log.debug('Received', messages.length, 'broadcastings')
      for (const message of messages) hub.emit('broadcast', message)
    } else if (frame.server === 'down') scheduleReconnect()
  }

  function refuse({ method, path, token, reject }: Pending, result: unknown): void {
    const fields = isObject(result) ? result : {}
    const code = String(fields.error ?? 'UNKNOWN_ERROR')
    log.warn('Received error from', method, 'on', path)
    log.warn('Error returned is', code)
    reject(Object.assign(new Error(code), fields, { message: code }))
    // Only a refusal of the token that the window holds now can end its session.
    if (token && token === auth.access_token) void leaveSession(code)
  }

  async function leaveSession(code: string): Promise<void> {
    // The sign-in page deals with dead tokens itself.
    if (!auth.authenticated) return
    const isDead = auth.isDeadTokenError(code)
    if (code !== 'SCOPE_ACCESS_FORBIDDEN' && !isDead) return
    if (isDead && !page.isAtStart()) return void page.goToStart()
    // The requests of a page are refused together, and one of them is enough to leave the session.
    if (isLeaving) return
    isLeaving = true
    // The operator may stay because of unsaved changes.
    if (page.isAtStart() || (await page.goToStart()) !== false) {
      await auth.logout()
      page.loadStart()
    }
    isLeaving = false
  }

  /** Connects again after the cluster has announced that it goes down. */
  function scheduleReconnect(): void {
    if (reconnecting) return
    lose()
    socket.closeConnection()
    reconnecting = true
    const pause = Math.min(200 * 2 ** reconnectAttempts++, MAX_PAUSE_MS)
    log.debug('Reconnecting in', pause, 'ms (attempt', reconnectAttempts, ')')
    setTimeout(() => {
      reconnecting = false
      socket.createConnection().catch(() => {}) // then the next request tries again
    }, pause)
  }

  // Connects while the cluster still checks who signs in, since the next page mostly follows a channel.
  hub.on('signing-in', () => {
    transport?.endPause()
    socket.createConnection().catch(() => {})
  })
  hub.on('user', () => void socket.preflight().catch(() => {}))
  return socket
}

/** Waits for a result, and counts one that takes longer as no answer. */
export function within<T>(ms: number, result: Promise<T>): Promise<T> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => reject(new NoAnswerError()), ms)
    result.then(resolve, reject).finally(() => clearTimeout(timer))
  })
}

const SESSION_ENDED = {
  title: 'Your session has ended',
  text: 'Your changes here are not saved yet. To keep them, stay, sign in again in a new window, then save here.',
}

export const ClusterSocket = createClusterSocket({
  rest: ClusterRest,
  auth: Auth,
  hub: eventhub,
  open: openTransport,
  page: {
    isAtStart: () => location.href.replace(/\?.*/, '').replace(/\/$/, '') === location.origin,
    async goToStart(): Promise<boolean> {
      await typingPause()
      const { pathname, search, hash } = location
      if (pathname !== '/') leaveInterrupted(pathname + search + hash, Auth.user?.username)
      // Loaded only here: in the first file it would hold up the page's first questions to the cluster.
      const { leaveBecause } = await import('../dialogs/question')
      const hasLeft = await leaveBecause(SESSION_ENDED, () => goTo('/'))
      if (!hasLeft) Auth.suspend()
      return hasLeft
    },
    loadStart(): void {
      const host = ClusterRest.customHost
      // Left only when the page goes: until then its own sign-in page would take the notice.
      addEventListener('pagehide', () => leaveSignInNotice(endedNotice(host)), { once: true })
      location.assign(`${location.origin}/?hostname=${encodeURIComponent(host)}`)
    },
  },
})
