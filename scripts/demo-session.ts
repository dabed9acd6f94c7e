// Run once for a new demo: a saved session for each demo cluster. The full one comes first, the other is to switch to.
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { createClusterRegistry } from '../host/clusters/clusters'
import { createLogger } from '../host/lib/logger'
import { createVault } from '../host/clusters/vault'
import { productName } from '../package.json'
import { createSecrets, keyFile, keyring } from '../runtime/desktop/secrets'

const data = process.env.KELM_STUDIO_DATA!
const log = createLogger('demo')

mkdirSync(data, { recursive: true })
const { secrets, ready } = createSecrets({
  ring: () => keyring(productName, data),
  file: keyFile(join(data, 'secrets.key')),
  backend: null,
})
await ready(log.warn)
const vault = createVault({ path: join(data, 'sessions.json'), secrets, log })
const registry = createClusterRegistry({ path: join(data, 'clusters.json'), log })
for (const [minutes, host] of ['localhost', '127.0.0.1'].entries()) {
  const { token } = (await (await fetch(`http://${host}:8000/dev/token?user=demo`)).json()) as { token: string }
  vault.save({ host, username: 'demo', token })
  registry.remember(host, Date.now() - minutes * 60_000)
}
