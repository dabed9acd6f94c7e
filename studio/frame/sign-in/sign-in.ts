import { computed, reactive } from 'vue'
import type { Router } from 'vue-router'
import { encodeHandoff } from '#libs/handoff'
import type { SessionRecord } from '#libs/records'
import { messageOf } from '#libs/values'
import { Auth } from '#core/session/auth'
import { ClusterRest, isNoAnswer } from '#core/cluster/cluster-rest'
import { ClusterSocket, within } from '#core/cluster/cluster-socket'
import { isDesktop, rememberCluster } from '#core/window/desktop'
import { eventhub } from '#core/events/eventhub'
import { Logger } from '#core/events/logger'
import { ANSWER_WAIT_MS } from '#core/blueprints/preview-sign-in'
import { SessionStore } from '#core/session/session-store'
import { clusterInfo, remoteSignInAddress } from './cluster-check'
import { leaveInterrupted, takeInterrupted } from '#core/session/interrupted-route'
import { createRecentSessions, type RecentSessionRow } from './recent-sessions'
import { getSignedInUser, untilHandedIn } from './resume'
import { endedNotice, takeSignInNotice } from '#core/session/sign-in-notice'
import { isUnreachableError, normalizeSignInHost, routeHostFromPath, signInErrorText } from './sign-in-texts'

const BLUEPRINT = /^\/[^/]+\/blueprints\/view\/./
const CHECK_DELAY_MS = 750
const AGAIN_MS = 3000
/** A cluster that is silent for so long counts as unreachable. */
const PATIENCE_MS = 20_000

const log = new Logger('Signin')

/** Reads the user and their rights as soon as the cluster can be reached. */
function askLater(): void {
  const ask = () => {
    eventhub.off('site:online', ask)
    Auth.getUser().catch((error: unknown) => log.warn('Could not read the user again:', messageOf(error)))
  }
  eventhub.on('site:online', ask)
}

export interface SignInOptions {
  router: Router
  /** Leaves the studio for another address: the cluster's sign-in page or a link to the desktop application. */
  leaveFor(address: string): void
  /** The host answered, or no longer counts as answering. */
  onVerified?(verified: boolean): void
}

export function createSignIn({ router, leaveFor, onVerified }: SignInOptions) {
  const recent = createRecentSessions()
  const state = reactive({
    hostname: '',
    hostTyped: false,
    hostVerified: false,
    hostIsNotOnline: false,
    connectionAttempted: false,
    loading: false,
    submitting: false,
    error: null as string | null,
    notice: null as string | null,
  })
  let checkHost: ReturnType<typeof setTimeout> | undefined
  let again: ReturnType<typeof setTimeout> | undefined
  /** The host where a saved session was to sign in, and the cluster did not answer. */
  let missed = ''
  let gone = false

  const filteredSessions = computed(() => {
    const text = state.hostname.toLowerCase()
    if (!state.hostTyped || !text) return recent.rows.value
    return recent.rows.value.filter(({ hostname }) => hostname.toLowerCase().includes(text))
  })

  function setVerified(verified: boolean): void {
    state.hostVerified = verified
    onVerified?.(verified)
  }

  /** Asks a cluster that did not answer until it does, and then goes on with what the operator wanted. */
  function goOnWhenBack(host: string): void {
    clearTimeout(again)
    const isWanted = () => !gone && state.hostIsNotOnline && state.hostname === host && !state.loading
    again = setTimeout(async () => {
      const isBack = isWanted() && (await within(PATIENCE_MS, clusterInfo(host)).then(Boolean, () => false))
      if (!isWanted()) return
      if (!isBack) goOnWhenBack(host)
      else await (missed === host ? autologin(host) : verifyHost())
    }, AGAIN_MS)
  }

  const isAnothers = ({ hostname, username }: RecentSessionRow): boolean =>
    Auth.isAnothers({ host: hostname, username })

  /** Who has signed in again in another window isn't told any more that their session here is over. */
  function noteSignIn(session: SessionRecord): void {
    if (session.host === state.hostname && !Auth.isAnothers(session)) state.notice = null
  }

  function resetCheck(): void {
    clearTimeout(checkHost)
    checkHost = undefined
    missed = ''
    state.hostVerified = state.hostIsNotOnline = state.connectionAttempted = false
    state.error = state.notice = null
  }

  function updateHost(): void {
    resetCheck()
    state.hostTyped = state.loading = state.hostname !== ''
    if (state.hostname === '') setVerified(false)
    else checkHost = setTimeout(verifyHost, CHECK_DELAY_MS)
  }

  function clearHostname(): void {
    state.hostname = ''
    updateHost()
  }

  async function verifyHost(): Promise<void> {
    checkHost = undefined
    state.hostIsNotOnline = false
    const asked = (state.hostname = normalizeSignInHost(state.hostname))
    if (!asked) {
      state.loading = state.connectionAttempted = false
      return setVerified(false)
    }
    const failure = await clusterInfo(asked).then(
      () => null,
      (error: unknown) => error ?? new Error(''),
    )
    // The field moved on: a newer check owns the state.
    if (gone || state.hostname !== asked) return
    state.loading = false
    setVerified(failure === null)
    if (failure === null) state.error = null
    else if (isUnreachableError(failure)) {
      state.hostIsNotOnline = true
      if (state.connectionAttempted) goOnWhenBack(asked)
    } else if (state.connectionAttempted) state.error = signInErrorText(failure)
  }

  function retryHost(): Promise<void> {
    state.connectionAttempted = state.loading = true
    state.error = null
    return verifyHost()
  }

  async function addNewHost(): Promise<void> {
    if (state.submitting || !state.hostname) return
    state.submitting = state.connectionAttempted = true
    state.error = state.notice = null
    try {
      const wanted = normalizeSignInHost(state.hostname).toLowerCase()
      const saved = recent.rows.value.find(({ hostname }) => hostname.toLowerCase() === wanted)
      const checkPending = checkHost !== undefined
      clearTimeout(checkHost)
      checkHost = undefined
      // One that can't be read, as behind a locked keyring, must not keep the operator out.
      const isUsable = saved && !isAnothers(saved) && (await SessionStore.get(saved.hostname))
      if (isUsable) await autologin(saved.hostname)
      else await signInRemotely(checkPending)
    } catch (error) {
      log.error('Could not start the sign-in due to', messageOf(error))
      showFailure(error)
    } finally {
      state.submitting = state.loading = false
    }
  }

  /** Signs in with the session that the operator chose, or anew where it can't be read. */
  async function choose(host: string): Promise<void> {
    if (await SessionStore.get(host)) return autologin(host)
    state.hostname = host
    resetCheck()
    await addNewHost()
  }

  /** Leaves for the cluster's own sign-in page. `username` is the user whose session has ended there. */
  function signInOn(host: string, username?: string): void {
    const { fullPath, meta, params } = router.currentRoute.value
    if (meta.resumes) leaveInterrupted(fullPath)
    else if (username && params.host) leaveInterrupted(fullPath, username)
    leaveFor(remoteSignInAddress(host))
  }

  async function signInRemotely(checkPending: boolean): Promise<void> {
    if (checkPending || !state.hostVerified || state.loading) {
      state.loading = true
      await verifyHost()
    }
    const host = state.hostname
    if (!state.hostVerified) return
    const info = await clusterInfo(host)
    if (gone || state.hostname !== host) return
    if (info.flags?.has_remote_auth === true) return signInOn(host)
    const version = typeof info.core?.version === 'string' ? info.core.version.trim() : ''
    const core = `The current version of Kelm Core${version && ` (${version})`}`
    state.error = `${core} doesn't support signing in from Kelm Studio yet.`
  }

  /**
   * Signs in with a saved session. A success makes the app root take this page away, so the last steps act on the
   * registry and the router only.
   */
  async function autologin(wanted?: string): Promise<void> {
    const host = wanted || ClusterRest.customHost || state.hostname
    if (!host) return
    const before = {
      cluster: ClusterRest.customHost,
      token: Auth.getAccesstoken(),
      route: router.currentRoute.value.fullPath,
      routeHost: String(router.currentRoute.value.params.host ?? '') || routeHostFromPath(),
    }
    state.hostname = host
    state.hostTyped = false
    state.connectionAttempted = state.loading = true
    state.error = null

    const known = recent.rows.value.some(({ hostname }) => hostname === host)
    const wasSignedIn = Auth.authenticated
    const session = known ? await SessionStore.get(host) : null
    // The page has signed in by itself, before the sign-in page was there.
    if (Auth.authenticated && !wasSignedIn) return
    if (!session?.token) {
      if (recent.rows.value.length > 0) await verifyHost()
      state.loading = false
      return
    }

    Auth.setAccesstoken(session.token, host)
    ClusterRest.customHost = host
    // The desktop grants requests by the window's address, so the address comes first.
    if (isDesktop() && before.routeHost !== host) await router.replace(`/${host}/home`)
    // This device has a copy of an opened blueprint, and perhaps edits that the cluster doesn't have yet.
    const hasCopy = before.routeHost === host && BLUEPRINT.test(before.route)
    try {
      const user = getSignedInUser()
      await within(hasCopy ? ANSWER_WAIT_MS : PATIENCE_MS, user)
    } catch (error) {
      if (Auth.isDeadTokenError(error)) {
        await Auth.logout()
        return signInOn(host, session.username)
      }
      if (hasCopy && isNoAnswer(error) && Auth.stayUser(session)) {
        ClusterSocket.giveUpWaiting()
        return askLater()
      }
      log.error('Could not sign in due to', messageOf(error))
      // Token, cluster and address belong together: a window that was on another cluster goes back to it whole.
      if (before.cluster !== host) {
        if (before.token) Auth.setAccesstoken(before.token, before.cluster)
        else Auth.removeAccesstoken()
        ClusterRest.customHost = before.cluster
        await router.replace(before.route)
      }
      state.loading = false
      showFailure(error)
      if (state.hostIsNotOnline) goOnWhenBack((missed = host))
      return
    }

    await rememberCluster(host, Date.now())
    Auth.login()
    state.loading = false
    const previous = before.routeHost || before.cluster
    const route = before.route.replace(previous, host)
    if (previous && previous !== host && before.route !== '/' && route !== before.route) await router.push(route)
    const interrupted = before.routeHost ? null : takeInterrupted(host, session.username)
    if (interrupted) await router.push(interrupted)
  }

  function showFailure(error: unknown): void {
    if (isUnreachableError(error)) {
      state.error = null
      state.hostIsNotOnline = true
      setVerified(false)
    } else state.error = signInErrorText(error)
  }

  async function openInDesktop(): Promise<void> {
    const sessions = await Promise.all((await SessionStore.list()).map(({ host }) => SessionStore.get(host)))
    const link = encodeHandoff(sessions.filter((session) => session?.token).map((session) => session!))
    if (link) leaveFor(link)
    else state.error = 'None of the saved sessions still holds a token to hand over.'
  }

  /** `signIn`: also sign in with the session saved for the cluster in the window's address. */
  async function open({ prefill, signIn }: { prefill: string; signIn: boolean }): Promise<void> {
    // The address has no query before the router is ready.
    await Promise.all([recent.load(), router.isReady()])
    if (gone) return
    state.notice = takeSignInNotice()
    const { query, params } = router.currentRoute.value
    const host = prefill || String(query.hostname ?? '') || String(params.host ?? '')
    const row = recent.rows.value.find(({ hostname }) => hostname === (routeHostFromPath() || host))
    const saved = signIn && row && !isAnothers(row)
    if (host && !state.hostTyped) {
      state.hostname = host
      state.connectionAttempted = true
      if (!saved) void verifyHost()
    }
    if (!signIn) return
    await within(PATIENCE_MS, untilHandedIn()).catch(() => {})
    if (gone || Auth.authenticated) return
    const wanted = routeHostFromPath() || ClusterRest.customHost || host
    const isTaken = recent.rows.value.some((other) => other.hostname === wanted && isAnothers(other))
    if (!isTaken) await autologin(wanted)
    else if (routeHostFromPath()) state.notice ??= endedNotice(wanted)
  }

  function dispose(): void {
    gone = true
    clearTimeout(checkHost)
    clearTimeout(again)
    recent.dispose()
  }

  return {
    state,
    recent,
    filteredSessions,
    isAnothers,
    noteSignIn,
    updateHost,
    clearHostname,
    retryHost,
    addNewHost,
    autologin,
    choose,
    openInDesktop,
    open,
    dispose,
  }
}
