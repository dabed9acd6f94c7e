import type { SessionNews, SessionRecord } from '#libs/records'
import { messageOf } from '#libs/values'
import { AnotherUserError, Auth } from '#core/session/auth'
import { ClusterRest } from '#core/cluster/cluster-rest'
import { eventhub } from '#core/events/eventhub'
import { Logger } from '#core/events/logger'
import { isInAssistantWindow, onSessionNews, tellSession } from '#core/window/desktop'
import { goTo } from '#core/window/navigation'
import { notify } from '#core/notices/notify'
import { leaveBecause } from '#core/dialogs/question'
import type { StudioEvents } from '#core/events/studio-events'
import { leaveSignInNotice } from '#core/session/sign-in-notice'

type Session = StudioEvents['session:ended'][0]

const log = new Logger('Signin')

const SIGNED_OUT = {
  title: 'You signed out in another window',
  text: 'Your changes here are not saved yet. To keep them, stay, sign in again in a new window, then save here.',
}

/** Signs all windows of a user in to a cluster, and out of it, together. The returned function ends that. */
export function followOtherWindows(): () => void {
  const channel = new BroadcastChannel('kelm-sessions')
  const tell = (news: SessionNews) => {
    // oxlint-disable-next-line unicorn/require-post-message-target-origin -- a channel has none
    channel.postMessage(news)
    // The channel ends at the page's origin.
    void tellSession(news.host, news)
  }
  const tellSaved = (session: SessionRecord) => tell({ what: 'saved', ...session })
  const tellEnded = (session: Session) => tell({ what: 'ended', ...session })
  eventhub.on('session:saved', tellSaved)
  eventhub.on('session:ended', tellEnded)

  const hear = (news: SessionNews) => {
    const { host, username } = news
    if (news.what === 'saved') eventhub.emit('session:saved-elsewhere', news)
    if (host.toLowerCase() !== ClusterRest.customHost.toLowerCase()) return
    const { user } = Auth
    // The user may have been renamed, so the id counts as well.
    const isSame = username === user?.username || ('user' in news && news.user === Auth.idOf(user))
    const isSaved = news.what === 'saved'
    if (isInAssistantWindow() && isSame !== isSaved) return startAnew()
    if (!isSame) return
    if (!isSaved) void leave(host)
    else renew(news).catch((error: unknown) => log.warn('Could not take over the new session:', messageOf(error)))
  }
  channel.addEventListener('message', ({ data }: MessageEvent<SessionNews>) => hear(data))
  const stopHearing = onSessionNews(hear)

  return () => {
    eventhub.off('session:saved', tellSaved)
    eventhub.off('session:ended', tellEnded)
    stopHearing()
    channel.close()
  }
}

/** Nobody signs in or out in the Assistant's window: its page is always that of the saved session, if there is one. */
function startAnew(): void {
  Auth.removeAccesstoken()
  location.reload()
}

/** Takes over a newer token. The old one may have ended, with unsaved work in this window. */
async function renew({ host, token }: SessionRecord): Promise<void> {
  const isSuspended = !Auth.authenticated
  const { user } = Auth
  Auth.setAccesstoken(token, host)
  try {
    await Auth.getUser(user)
  } catch (error) {
    if (error instanceof AnotherUserError) return stayBehind(host)
    throw error
  }
  if (isSuspended) notify({ text: 'You are signed in again, and can save your changes.', tone: 'green' })
}

/** Signs the window out and leaves it on its page, whose contents belong to an earlier cluster. */
function stayBehind(host: string): void {
  Auth.suspend()
  notify({
    id: 'another-cluster',
    title: `Another cluster answers at ${host} now`,
    text: 'This page is of the one before it, and nothing here can be saved. Copy what you need, then click here to go on.',
    tone: 'red',
    seconds: 0,
    click: () => location.reload(),
  })
}

async function leave(host: string): Promise<void> {
  // Leaves the page first, which sends what can still be sent.
  if (!(await leaveBecause(SIGNED_OUT, () => goTo('/')))) return Auth.suspend()
  leaveSignInNotice(`You signed out of ${host} in another window.`)
  Auth.leave()
}
