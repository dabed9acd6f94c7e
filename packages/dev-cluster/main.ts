import { parseArgs } from 'node:util'
import { createCluster } from './server'

try {
  const { values } = parseArgs({
    options: { address: { type: 'string' }, port: { type: 'string' }, keep: { type: 'string' } },
  })
  const cluster = createCluster({ ...values, port: values.port === undefined ? undefined : Number(values.port) })
  await cluster.start()
  for (const signal of ['SIGINT', 'SIGTERM'] as const) process.once(signal, () => void cluster.stop())
  console.log(`The cluster answers at ${cluster.url}. Sign in as demo with any password.`)
} catch (error) {
  console.error(`The cluster could not start: ${(error as Error).message}`)
  process.exitCode = 1
}
