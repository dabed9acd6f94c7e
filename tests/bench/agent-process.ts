import { join } from 'node:path'
import { afterAll, it } from 'vitest'
import { createAgentHost } from '../../host/agents/process/agent-host'
import { load, median } from '../support/figures'
import { cleanUp, newDataDir, ownAddress, startCluster } from '../support/studio'

afterAll(cleanUp)

it('first tool answer of a new agent process', async () => {
  const cluster = await startCluster(ownAddress())
  const session = { host: cluster.host, username: 'demo', token: await cluster.token() }
  const agents = createAgentHost({
    entryPath: join(import.meta.dirname, '../../build/agent.js'),
    userDataPath: newDataDir(),
    vault: { get: () => session },
    fetch,
    log: { info() {}, warn: console.warn, error: console.error },
  })
  const measure = async () => {
    const began = performance.now()
    const { isError } = await agents.callTool(cluster.host, 'search_blueprints', { query: 'Invoice mail' })
    if (isError) throw new Error('The search failed')
    return performance.now() - began
  }
  const [first, next]: [number[], number[]] = [[], []]
  for (let run = 0; run < 9; run++) {
    first.push(await measure())
    next.push(await measure())
    agents.stopAll()
  }
  const [new_, running] = [first, next].map((times) => median(times).toFixed(0))
  console.log(
    `first tool answer of a new agent process, median of 9: ${new_} ms; of a running one ${running} ms; load ${load()}`,
  )
})
