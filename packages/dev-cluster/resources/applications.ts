import { randomBytes } from 'node:crypto'
import { requirePermission } from '../rights'
import { collection, recordIn, requireFields, type Resource } from '../routes'

const WRITES = 'setting_manage_oauth'
const CLIENTS = '_system/oauth/clients'
const METHODS = '_system/oauth/applications'

/** Programs that sign users in by this cluster, and accounts that sign in here. All are invented: no secret is kept. */
export const applications: Resource = ({ store }) => {
  const clients = store.collection('oauth_clients')
  const methods = store.collection('oauth_applications')

  return {
    ...collection({ path: CLIENTS, records: clients, writes: WRITES, calls: ['delete'] }),
    ...collection({
      path: METHODS,
      records: methods,
      writes: WRITES,
      calls: ['post', 'delete'],
      accept({ client_secret, ...method }) {
        const own = { apple: ['team_id'], kelm: ['client_secret', 'host'] }[String(method.type)] ?? ['client_secret']
        requireFields({ ...method, client_secret }, ['type', 'client_id', ...own])
        return method
      },
    }),
    [`GET ${CLIENTS}`]: () => clients.all(),
    [`GET ${METHODS}`]: () => methods.all(),
    [`POST ${CLIENTS}`]: (call) => {
      requirePermission(call.user, WRITES)
      const { name, redirect_url } = recordIn(call)
      requireFields({ name, redirect_url }, ['name', 'redirect_url'])
      return { ...clients.create({ name, redirect_url }), client_secret: randomBytes(24).toString('hex') }
    },
  }
}
