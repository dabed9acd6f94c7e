import { afterAll, it } from 'vitest'
import { load, median } from '../support/figures'
import { startRenders } from '../support/renders'
import { cleanUp, ownAddress, startCluster } from '../support/studio'

afterAll(cleanUp)

it('a picture from the cache', async () => {
  const { keep, render } = await startRenders(await startCluster(ownAddress()))
  const guid = await keep('Long run 2000')
  const times: number[] = []
  for (let run = 0; run < 6; run++) {
    const began = performance.now()
    await render(guid)
    times.push(performance.now() - began)
  }
  const [first, ...later] = times.map(Math.round)
  console.log(`picture of 2,000 blocks: first ${first} ms, then median ${median(later)} ms, load ${load()}`)
})
