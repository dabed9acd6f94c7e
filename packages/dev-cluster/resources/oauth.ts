import { randomUUID } from 'node:crypto'
import { createBlocks } from '../blueprints/blocks'
import type { BlockType } from '../blueprints/records'
import { ApiError } from '../errors'
import { requirePermission } from '../rights'
import { recordIn, type Resource } from '../routes'

/** The page of the cluster that plays every provider. */
export const PROVIDER = '/dev/oauth/authorize'

/** Accounts elsewhere that blocks may use. */
export const oauth: Resource = (cluster) => {
  const { store, origins, oauthCodes } = cluster
  const types = store.collection<BlockType>('blueprintactiontypes')
  const blocks = createBlocks(cluster)

  return {
    'GET blueprintactions/oauth-clients': () =>
      types
        .all()
        .filter((type) => type.oauth)
        .map(({ type }) => ({
          type,
          client_id: `kelm-${type.split('_')[0]}`,
          appid: 'halden-moss',
          scope: 'labels',
          redirect_uri: `${origins.studio}/oauth`,
          response_type: 'code',
          is_signin_method: false,
          connection_type: type.split('_')[0],
        })),
    'POST blueprintactions/connect/oauth': (call) => {
      requirePermission(call.user, 'setting_edit_blueprints')
      const { code, guid, type } = recordIn(call)
      const block = blocks.find(String(guid))
      if (!block || block.type !== type) throw new ApiError('DOCUMENT_NOT_FOUND')
      if (!oauthCodes.delete(String(code))) throw new ApiError('OAUTH_CODE_INVALID')
      blocks.set(block._meta.guid, { oauth_access_token: randomUUID() })
    },
  }
}
