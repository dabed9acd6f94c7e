import { readFileSync } from 'node:fs'
import { connect } from 'node:net'
import { hideToken } from '../../lib/token-address'
import { showStatusPage } from './status-page'
import type { Page } from '#runtime/types'

export const DEFAULT_DEV_URL = 'http://localhost:5173'
const FAST_MS = 500
const SLOW_MS = 2000
const FAST_ATTEMPTS = 20
const CONNECT_MS = 1000

/** Where the development server listens: as set, else as it published itself, else at its usual address. */
export function resolveDevUrl(from: {
  env: Record<string, string | undefined>
  readFile(): string
  isProcessAlive(pid: number): boolean
}): string {
  return webOrigin(from.env.STUDIO_DEV_URL) ?? publishedOrigin(from) ?? DEFAULT_DEV_URL
}

function publishedOrigin({ readFile, isProcessAlive }: Parameters<typeof resolveDevUrl>[0]): string | null {
  try {
    const { url, pid } = JSON.parse(readFile()) as { url?: unknown; pid?: unknown }
    const named = typeof pid === 'number' && Number.isInteger(pid) && pid > 0
    return named && !isProcessAlive(pid) ? null : webOrigin(url)
  } catch {
    return null
  }
}

function webOrigin(address: unknown): string | null {
  if (typeof address !== 'string' || !URL.canParse(address)) return null
  const { protocol, origin } = new URL(address)
  return protocol === 'http:' || protocol === 'https:' ? origin : null
}

export interface DevServer {
  /** Resolved afresh: a restart can move the server to another port. */
  origin(): string
  /** Is this an address of the server, as last resolved? */
  serves(address: string): boolean
  /** Loads the route as soon as the server answers; until then the page says what it waits for. */
  load(page: Page, route: string): void
  /** The server went away under a loaded page: wait for it, then return to the route that was asked for. */
  lost(page: Page, failure: string): void
  stop(page: Page): void
}

interface Poll {
  route: string
  timer?: NodeJS.Timeout
  waitingShown: boolean
}

export function createDevServer({
  resolve,
  reachable,
}: {
  resolve(): string
  reachable(origin: string): Promise<boolean>
}): DevServer {
  const polls = new Map<Page, Poll>()
  let current = DEFAULT_DEV_URL

  const showWaiting = (page: Page, poll: Poll, detail: string): void => {
    // Drawn once: a slow start would otherwise redraw it twice a second.
    if (poll.waitingShown) return
    poll.waitingShown = true
    void showStatusPage(page, {
      waiting: true,
      title: 'Waiting for the development server',
      hint:
        'Kelm Studio started before the development server was listening. This window loads itself as soon as the ' +
        'server answers; no restart is needed.',
      details: [hideToken(current + poll.route), detail],
    })
  }

  const attempt = async (page: Page, poll: Poll, count: number): Promise<void> => {
    clearTimeout(poll.timer)
    current = resolve()
    const answers = await reachable(current)
    if (page.destroyed || polls.get(page) !== poll) return
    if (answers) {
      poll.waitingShown = false
      return page.load(current + poll.route)
    }
    showWaiting(page, poll, "Look in the development server's terminal output for a build or port error.")
    poll.timer = setTimeout(() => void attempt(page, poll, count + 1), count < FAST_ATTEMPTS ? FAST_MS : SLOW_MS)
  }

  const stop = (page: Page): void => {
    clearTimeout(polls.get(page)?.timer)
    polls.delete(page)
  }

  return {
    origin: () => (current = resolve()),
    serves: (address) => webOrigin(address) === current,
    load(page, route) {
      stop(page)
      const poll = { route, waitingShown: false }
      polls.set(page, poll)
      void attempt(page, poll, 0)
    },
    lost(page, failure) {
      const poll = polls.get(page) ?? { route: '', waitingShown: false }
      clearTimeout(poll.timer)
      polls.set(page, poll)
      showWaiting(page, poll, failure)
      poll.timer = setTimeout(() => void attempt(page, poll, 0), SLOW_MS)
    },
    stop,
  }
}

/** Whether something listens there. A plain connection also tells the truth while the browser's own network fails. */
export function canConnect(origin: string): Promise<boolean> {
  const { hostname, port, protocol } = new URL(origin)
  return new Promise((resolve) => {
    const socket = connect({ host: hostname, port: Number(port) || (protocol === 'https:' ? 443 : 80) })
    const settle = (answer: boolean) => () => {
      socket.destroy()
      resolve(answer)
    }
    socket.setTimeout(CONNECT_MS, settle(false))
    socket.on('connect', settle(true)).on('error', settle(false))
  })
}

/** Reads the address from this process's environment and the file that the server writes while it listens. */
export const devUrlFrom = (file: string) => (): string =>
  resolveDevUrl({ env: process.env, readFile: () => readFileSync(file, 'utf8'), isProcessAlive })

function isProcessAlive(pid: number): boolean {
  try {
    process.kill(pid, 0)
    return true
  } catch (error) {
    // The process exists, but belongs to another user.
    return (error as NodeJS.ErrnoException).code === 'EPERM'
  }
}
