import type { Question } from '#core/question'
import { oauthState } from '#core/oauth-state'
import { isObject, textOf } from '#libs/values'
import type { Cluster } from '../../cluster'
import { takeBegun } from './begun-grants'

export interface FinishOptions {
  cluster: Pick<Cluster, 'request'>
  /** The cluster that the page is on. */
  host: string
  storage: Pick<Storage, 'getItem' | 'setItem'>
  ask(question: Question): Promise<boolean>
}

/**
 * Hands the provider's answer to the cluster. False when the operator doesn't want that: anybody can send a link that
 * would connect a block with an account of theirs, so one that this browser has not begun asks first.
 */
export async function finishGrant(
  { code, state, error }: Readonly<Record<string, unknown>>,
  { cluster, host, storage, ask }: FinishOptions,
): Promise<boolean> {
  const [of = '', type = '', guid = ''] = oauthState(state)
  const isOwn = takeBegun(storage, state)
  if (error) throw new Error(error === 'access_denied' ? 'You did not allow it at the provider.' : textOf(error))
  if (!code || !guid || of.toLowerCase() !== host.toLowerCase()) throw new Error('This is no answer to a grant.')

  if (!isOwn) {
    const block = await cluster.request('GET', `blueprintactions/${encodeURIComponent(guid)}`)
    const types = await cluster.request('POST', 'blueprintactiontypes/types', { body: { types: [type] } })
    const [definition] = Array.isArray(types) ? types : []
    const name = (isObject(definition) && textOf(definition.text)) || type
    const place = isObject(block) ? textOf(block.blueprint_title) : ''
    const agreed = await ask({
      title: 'Connect this account?',
      text: `The block “${name}” in “${place}” on ${host} will use the account that you have just allowed. Go on only if you began this yourself, in Kelm Studio.`,
      yes: 'Connect',
      unexpected: true,
    })
    if (!agreed) return false
  }
  await cluster.request('POST', 'blueprintactions/connect/oauth', {
    body: { code, guid, type, localhost: host === 'localhost' },
  })
  return true
}
