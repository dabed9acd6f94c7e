// Run once for a new demo: a saved session for the second demo cluster, so that there is something to switch to.
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { createClusterRegistry } from '../host/clusters/clusters'
import { createLogger } from '../host/lib/logger'
import { createVault } from '../host/clusters/vault'
import { productName } from '../package.json'
import { createSecrets, keyFile, keyring } from '../runtime/desktop/secrets'

const host = '127.0.0.1'
const data = process.env.KELM_STUDIO_DATA!
const log = createLogger('demo')

const { token } = (await (await fetch(`http://${host}:8000/dev/token?user=demo`)).json()) as { token: string }
mkdirSync(data, { recursive: true })
const { secrets, ready } = createSecrets({
  ring: () => keyring(productName, data),
  file: keyFile(join(data, 'secrets.key')),
  backend: null,
})
await ready(log.warn)
createVault({ path: join(data, 'sessions.json'), secrets, log }).save({ host, username: 'demo', token })
createClusterRegistry({ path: join(data, 'clusters.json'), log }).remember(host)
