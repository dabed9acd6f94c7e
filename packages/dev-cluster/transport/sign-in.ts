import type { IncomingMessage, ServerResponse } from 'node:http'
import { audit } from '../resources/audit'
import { nodeSettingsOf } from '../resources/node-settings'
import type { User } from '../resources/users'
import { hasPermission } from '../rights'
import type { Site } from '../site'
import type { Stored } from '../store'
import { readAll } from './body'
import { notePage, signInPage, type PageFrame } from './sign-in-page'

const LARGEST_FORM = 64 * 1024
/** The texts by which a studio names itself in `redirect` and `studio`. They go together. */
const STUDIO: Record<string, string> = { studio: 'login', 'studio-localhost': 'localhost-login' }

interface SignIn {
  site: Site
  studioOrigin: string
  request: IncomingMessage
  response: ServerResponse
  url: URL
}

/** The cluster's own sign-in. From a studio it ends there, with the token in the path; else it ends on this page. */
export async function signIn({ site, studioOrigin, request, response, url }: SignIn): Promise<void> {
  const query = new URLSearchParams(url.searchParams)
  const chosen = query.get('user')
  query.delete('user')
  const users = site.cluster.users.all()
  const named = (username: string | null) => users.find((user) => user.username === username?.trim())

  if (request.method !== 'POST') return chosen && named(chosen) ? finish(named(chosen)!, 'passwordless_link') : show()
  const form = new URLSearchParams((await readAll(request, LARGEST_FORM, 'REQUEST_BODY_TOO_LARGE')).toString())
  const username = form.get('username') ?? ''
  const user = named(username)
  return user && form.get('password') !== 'wrong'
    ? finish(user, 'password')
    : show(username, 'User name or password is not right.')

  function show(username = 'demo', refused?: string): void {
    sendPage(response, signInPage({ ...frameOf(site), query, users, username, refused }), refused ? 401 : 200)
  }

  function finish(user: Stored<User>, method: string): void {
    if (hasPermission(user, 'is_root_user')) {
      const from = { ip: request.socket.remoteAddress, user_agent: request.headers['user-agent'] }
      audit(site.cluster.store, user, 'cluster_admin_login', { method, verified: true, ...from })
    }
    // Who signs in again holds a session that works, also after a test has ended the last one.
    site.faults.expired.delete(user.username)
    const fromStudio = STUDIO[query.get('redirect') ?? ''] === query.get('studio')
    if (!fromStudio) {
      return sendPage(response, notePage('Signed in', `You are signed in as ${user.username}.`, frameOf(site)))
    }
    const token = encodeURIComponent(site.cluster.tokens.issue(user))
    const location = `${studioOrigin}/${url.hostname}/access_token/${token}`
    response.writeHead(302, { location, 'cache-control': 'no-store' }).end()
  }
}

export function frameOf({ cluster }: Site): PageFrame {
  const { cluster_name, cluster_color } = nodeSettingsOf(cluster.store)
  return { cluster: cluster_name || cluster.profile.host, color: cluster_color || cluster.profile.color }
}

export function sendPage(response: ServerResponse, html: string, status = 200): void {
  response.writeHead(status, { 'content-type': 'text/html; charset=utf-8', 'cache-control': 'no-store' }).end(html)
}
