import type { Question } from '#core/dialogs/question'
import { oauthState } from '#core/blueprints/oauth-state'
import { isObject, textOf } from '#libs/values'
import type { Cluster } from '../../ground/cluster'
import { readBlock } from '../../model/read-block'
import { takeBegun } from './begun-grants'

/** Errors that a provider may answer. An address can say anything, so no other text of it is shown. */
const REFUSALS: Readonly<Record<string, string>> = {
  access_denied: 'You did not allow it at the provider.',
  invalid_request: 'The provider could not read the request.',
  invalid_scope: 'The provider does not know what this block asks for.',
  server_error: 'The provider had a fault of its own.',
  temporarily_unavailable: 'The provider is not available just now.',
  unauthorized_client: 'The provider does not know this cluster.',
  unsupported_response_type: 'The provider gives no accounts in this way.',
}

const NO_ANSWER = 'This is no answer to a grant.'

export interface FinishOptions {
  cluster: Pick<Cluster, 'request'>
  /** The cluster that the page is on. */
  host: string
  storage: Pick<Storage, 'getItem' | 'setItem'>
  ask(question: Question): Promise<boolean>
}

/**
 * Hands the provider's answer to the cluster. Answers false if the operator doesn't want that. A grant that this
 * browser has not begun needs a yes: anybody can send a link that would connect a block with an account of theirs.
 */
export async function finishGrant(
  { code, state, error }: Readonly<Record<string, unknown>>,
  { cluster, host, storage, ask }: FinishOptions,
): Promise<boolean> {
  const [of = '', type = '', guid = ''] = oauthState(state)
  const isOwn = takeBegun(storage, state)
  if (error) {
    const known = textOf(error)
    throw new Error(Object.hasOwn(REFUSALS, known) ? REFUSALS[known] : 'The provider refused it.')
  }
  if (!code || !guid || of.toLowerCase() !== host.toLowerCase()) throw new Error(NO_ANSWER)

  if (!isOwn) {
    const row = await cluster.request('GET', `blueprintactions/${encodeURIComponent(guid)}`)
    if (readBlock(row)?.type !== type) throw new Error(NO_ANSWER)
    const types = await cluster.request('POST', 'blueprintactiontypes/types', { body: { types: [type] } })
    const [definition] = Array.isArray(types) ? types : []
    const name = (isObject(definition) && textOf(definition.text)) || type
    const place = isObject(row) ? textOf(row.blueprint_title) : ''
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
