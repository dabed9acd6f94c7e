import { Auth } from '../session/auth'
import { ClusterRest, isNoAnswer } from '../cluster/cluster-rest'
import { within } from '../cluster/cluster-socket'
import { textOf } from '#libs/values'
import { isFramed, tellPreviewFailed } from './embed-preview'
import { eventhub } from '../events/eventhub'
import { isPreviewOrigin } from './preview-origin'
import { SessionStore } from '../session/session-store'

declare global {
  interface Window {
    /** The blocks that an outside page last sent to be drawn in place of a stored blueprint. */
    __kelmPreviewBlocks?: unknown[]
  }
}

const TOKEN_WAIT_MS = 8000
/** How long the cluster has to confirm a saved session. */
export const ANSWER_WAIT_MS = 5000

/**
 * Signs in a canvas that a page on this machine frames, with the token that this page sends along with the blocks to
 * draw. `settled` is called when the sign-in page may show again. The returned function stops listening.
 */
export function signInFromPreview(settled: () => void): () => void {
  let wasHanded = false
  const giveUp = () => {
    settled()
    eventhub.emit('show-login')
  }

  async function signIn(token: string): Promise<void> {
    wasHanded = true
    Auth.setAccesstoken(token)
    try {
      await Auth.getUser()
      settled()
    } catch {
      Auth.removeAccesstoken()
      giveUp()
    }
  }

  const receive = ({ origin, data }: MessageEvent) => {
    if (!isPreviewOrigin(origin) || data?.type !== 'kelm-preview') return
    if (typeof data.token === 'string' && data.token) void signIn(data.token)
    if (Array.isArray(data.blocks)) {
      window.__kelmPreviewBlocks = data.blocks
      eventhub.emit('kelm-preview-blocks', data.blocks)
    }
  }

  window.addEventListener('message', receive)
  const framed = isFramed()
  if (framed) window.parent.postMessage({ type: 'kelm-preview-ready' }, '*')
  const timer = setTimeout(
    async () => {
      if (wasHanded) return
      if (await (framed ? Auth.checkLoggedIn() : signInAlone())) settled()
      else giveUp()
    },
    framed ? TOKEN_WAIT_MS : 0,
  )
  return () => {
    window.removeEventListener('message', receive)
    clearTimeout(timer)
  }
}

/**
 * A canvas in a window of its own signs in with the saved session. It asks the cluster for nothing but block types, so
 * the session is enough while the cluster gives no answer.
 */
async function signInAlone(): Promise<boolean> {
  const host = ClusterRest.customHost
  const session = await SessionStore.get(host)
  if (!Auth.getAccesstoken() && session?.token) Auth.setAccesstoken(session.token, host)
  if (!Auth.getAccesstoken()) return false
  try {
    await within(ANSWER_WAIT_MS, Auth.getUser())
  } catch (error) {
    if (!isNoAnswer(error)) {
      Auth.removeAccesstoken()
      return false
    }
    Auth.user = { username: session?.username }
    Auth.login()
    eventhub.emit('user', Auth.user)
  }
  return true
}

/** Answers a preview that asks for the token of the page around it: the host process hears only a window's own page. */
export function handToken(preview: Window): void {
  preview.postMessage({ type: 'kelm-embed-token', token: Auth.getAccesstoken() || '' }, location.origin)
}

/** Asks the page around a preview for its token; empty when it has none, or doesn't answer. */
const askForToken = (): Promise<string> =>
  new Promise((resolve) => {
    const answer = (token: unknown) => {
      clearTimeout(timer)
      window.removeEventListener('message', receive)
      resolve(textOf(token))
    }
    const receive = ({ source, origin, data }: MessageEvent) => {
      const isAnswer = source === window.parent && origin === location.origin && data?.type === 'kelm-embed-token'
      if (isAnswer) answer(data.token)
    }
    window.addEventListener('message', receive)
    const timer = setTimeout(answer, TOKEN_WAIT_MS)
    window.parent.postMessage({ type: 'kelm-embed-ready' }, location.origin)
  })

/** An embedded preview never asks the operator to sign in: the page around it says what failed. */
export async function signInEmbedded(settled: () => void): Promise<void> {
  const token = await askForToken()
  if (token) Auth.setAccesstoken(token)
  if (await Auth.checkLoggedIn().catch(() => false)) settled()
  else tellPreviewFailed()
}
