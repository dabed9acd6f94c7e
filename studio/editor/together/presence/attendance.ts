import { Logger } from '#core/events/logger'
import { isObject, messageOf } from '#libs/values'
import type { Foundation } from '../../ground/foundation'
import type { Lifetime } from '#core/events/lifetime'
import type { Channel } from './channel'
import type { Sessions } from './sessions'

export interface AttendanceOptions extends Pick<Foundation, 'cluster' | 'hub' | 'state'> {
  sessions: Sessions
  channel: Pick<Channel, 'tell' | 'tellOthers' | 'isOwn' | 'noteFormerId'>
  lifetime: Lifetime
  isConnected(): boolean
  /** Whether others see this window. An embedded preview is no colleague, so it neither joins nor leaves. */
  isCounted: boolean
  clock(): number
  addOwnSession(): void
  /** Whether a picker is open. The pointer may leave the window meanwhile without being away. */
  isChoosing(): boolean
}

const LOOK_MS = 30_000
const IDLE_MS = 60_000
const LEAVE_MS = 30_000
const SWEEP_MS = 10_000
const HEARTBEAT_MS = 15_000

const log = new Logger('BlueprintView')

/**
 * Joins and leaves the blueprint for this window. All reasons lead through the same two functions. A window that has
 * left says nothing more until it is back, so that no trace of it stays with the others.
 */
export function createAttendance(options: AttendanceOptions) {
  const { cluster, hub, state, sessions, channel, lifetime, isConnected, isCounted, clock, addOwnSession } = options
  let isIn = false
  let isAway = false
  let activeAt = clock()
  let leaving: ReturnType<typeof setTimeout> | undefined

  const ask = (method: string, what: string) =>
    cluster.request(method, `blueprintactions/users/${what}/${encodeURIComponent(state.blueprint!._meta.guid)}`)

  async function getActiveUsersInBP(): Promise<void> {
    const answer = await ask('GET', 'list').catch(() => null)
    if (isIn && isObject(answer)) sessions.takeList(answer.members, channel.isOwn)
  }

  async function joinBP(): Promise<void> {
    isIn = true
    if (!isConnected()) return
    if (!isCounted) {
      log.debug('joinBP: Query contains skip_activity, not sending request')
      return getActiveUsersInBP()
    }
    try {
      await ask('POST', 'join')
      if (!isIn) return
      addOwnSession()
      await getActiveUsersInBP()
    } catch (error) {
      log.debug('joinBP: Joined failed due to', messageOf(error))
    }
  }

  function leaveBP(): void {
    clearTimeout(leaving)
    if (!isIn) return
    if (!isCounted) return log.debug('leaveBP: Query contains skip_activity, not sending request')
    isIn = false
    if (cluster.websocket_id) sessions.drop(cluster.websocket_id)
    if (isConnected())
      ask('POST', 'leave').catch((error) => log.debug('leaveBP: Unable to leave BP due to', messageOf(error)))
  }

  function goAway(): void {
    isAway = true
    clearTimeout(leaving)
    leaving = setTimeout(leaveBP, LEAVE_MS)
  }

  function hide(): void {
    channel.tellOthers('user-position-update', { visible: false })
    goAway()
  }

  function comeBack(): void {
    activeAt = clock()
    if (!isAway) return
    isAway = false
    clearTimeout(leaving)
    channel.tellOthers('user-position-update', { visible: true })
    void joinBP()
  }

  /** Others take what a window writes that has left for a late write. The operator may be away all the same. */
  function joinToWrite(): void {
    if (!isAway) return
    if (!isIn) void joinBP()
    goAway()
  }

  function look(): void {
    if (!isAway && clock() - activeAt >= IDLE_MS) goAway()
    // Joins again regularly, since the cluster forgets silent windows.
    if (!isAway) void joinBP()
  }

  const sendHeartbeat = () => isIn && !document.hidden && channel.tell('user-position-update', { heartbeat: true })

  /** Joins again with a new connection, since the others take it for a new window. */
  function changedSocketId(old: string | undefined, id: string): void {
    if (old) {
      log.debug('Websocket changed from', old, id)
      channel.noteFormerId(old)
      sessions.reconnect(old, id)
    }
    if (isIn) void joinBP()
  }

  return {
    /** Called when the operator does something. */
    comeBack,
    /** Called before an edit is written, whoever made it. */
    joinToWrite,

    /** Called when the blueprint is open. */
    start(): void {
      lifetime.follow(hub, 'connection:socket:changed', changedSocketId)
      lifetime.listen(document, 'visibilitychange', () => (document.hidden ? hide() : comeBack()))
      lifetime.listen<PointerEvent>(
        window,
        'pointerout',
        ({ relatedTarget }) => {
          if (!relatedTarget && !isAway && !options.isChoosing()) hide()
        },
        { capture: true },
      )
      lifetime.listen(window, 'pointerover', () => isAway && comeBack(), { capture: true })
      for (const deed of ['keydown', 'pointerdown', 'wheel'])
        lifetime.listen(window, deed, comeBack, { capture: true, passive: true })
      lifetime.listen(window, 'pagehide', () => {
        isAway = true
        leaveBP()
      })
      const timers = [
        setInterval(look, LOOK_MS),
        setInterval(() => sessions.cleanupStaleSessions(cluster.websocket_id), SWEEP_MS),
        setInterval(sendHeartbeat, HEARTBEAT_MS),
      ]
      lifetime.own(() => {
        timers.forEach(clearInterval)
        leaveBP()
      })
      activeAt = clock()
      void joinBP()
      sendHeartbeat()
    },
  }
}
