import { randomUUID } from 'node:crypto'
import type { ServerResponse } from 'node:http'
import { ApiError } from '../errors'
import type { Site } from '../site'
import { choicePage } from './sign-in-page'
import { sendPage } from './sign-in'

/** Plays the provider of an account: asks whether the cluster may use it, and returns to the studio with the answer. */
export function authorize({ site, response, url }: { site: Site; response: ServerResponse; url: URL }): void {
  const { searchParams: asked } = url
  const back = asked.get('redirect_uri') ?? ''
  if (!/^https?:/.test(back) || !URL.canParse(back)) throw new ApiError('INVALID_BODY', { fields: ['redirect_uri'] })
  const code = randomUUID()
  site.cluster.oauthCodes.add(code)
  const answer = (result: Record<string, string>) => {
    const address = new URL(back)
    for (const [name, value] of Object.entries(result)) address.searchParams.set(name, value)
    const state = asked.get('state')
    if (state) address.searchParams.set('state', state)
    return address.href
  }
  const answers = { Allow: answer({ code }), Deny: answer({ error: 'access_denied' }) }
  const text = `${asked.get('client_id') ?? 'Somebody'} wants to use your account. This page plays the provider.`
  sendPage(response, choicePage('Allow access?', text, answers, { cluster: 'Test provider', color: '#6ba5ff' }))
}
