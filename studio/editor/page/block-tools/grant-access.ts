import { recordsIn } from '#components/format/row'
import { ClusterRest } from '#core/cluster/cluster-rest'
import { openRecordAddress } from '#core/text/record-address'
import { isObject, messageOf, textOf } from '#libs/values'
import type { Foundation } from '../../ground/foundation'
import type { ActionRecord } from '../../model/records'
import { beginGrant } from '../../pickers/oauth/begun-grants'

type Client = Readonly<Record<string, unknown>>

/** Additional parameters that some providers require. */
const EXTRAS: Readonly<Record<string, () => string>> = {
  function_apple_open_connection: () => '&response_mode=form_post',
  function_twinfield_open_connection: () => `&nonce=${Math.floor(Math.random() * 100_000)}`,
}

/** The provider's address where the operator allows the use of an account. The state leads back to the block, once. */
export function grantAddress({ _meta: { guid }, type }: ActionRecord, endpoint: string, client: Client): string {
  const [id, app, redirect, scope] = ['client_id', 'appid', 'redirect_uri', 'scope'].map((key) => textOf(client[key]))
  const state = beginGrant(localStorage, [ClusterRest.customHost, type, guid])
  return [
    `${endpoint}${endpoint.includes('?') ? '&' : '?'}clientid=${id}&client_id=${id}&appid=${app}&deviceid=${guid}`,
    `&devicename=${encodeURIComponent(`${app}#${guid}`)}&state=${encodeURIComponent(state)}`,
    `&response_type=${textOf(client.response_type) || 'code'}`,
    redirect && `&redirect_uri=${encodeURIComponent(redirect)}`,
    scope && `&scope=${encodeURIComponent(scope)}`,
    EXTRAS[type]?.(),
  ].join('')
}

const FEATURES = 'menubar=false,toolbar=false,location=false'

type GrantOptions = Pick<Foundation, 'cluster' | 'notify'> & { types: Pick<Foundation['types'], 'types'> }

/** Opens the provider's page. It leads back to the studio, which hands the grant to the cluster. */
export const createGrantAccess = ({ cluster, notify, types }: GrantOptions) =>
  async function grantAccess(block: ActionRecord): Promise<void> {
    const { oauth } = types.types[block.type] ?? {}
    const endpoint = isObject(oauth) ? textOf(oauth.authorize_endpoint) : ''
    try {
      const clients = await cluster.request('GET', 'blueprintactions/oauth-clients')
      const client = recordsIn(clients).find(({ type }) => type === block.type)
      const opened = client && openRecordAddress(grantAddress(block, endpoint, client), 'oauth', FEATURES)
      if (!opened) notify({ text: 'This cluster has no access to that provider set up.', tone: 'yellow' })
    } catch (error) {
      notify({ text: `The provider could not be looked up: ${messageOf(error)}`, tone: 'red' })
    }
  }
