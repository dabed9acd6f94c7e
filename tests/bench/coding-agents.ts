import { monitorEventLoopDelay } from 'node:perf_hooks'
import { afterAll, it } from 'vitest'
import { PROGRAMS, startConversation, startRoute } from '../support/engines'
import { load, median } from '../support/figures'
import { cleanUp, until } from '../support/studio'

const standIn = PROGRAMS[0]!
afterAll(cleanUp)

it('a coding agent until it is believed', async () => {
  const { url } = await startRoute()
  const times: number[] = []
  for (let run = 0; run < 9; run++) {
    const began = performance.now()
    const talk = startConversation(standIn, url)
    talk.session.send('say Hello')
    await until(() => talk.heard.verified.length)
    times.push(performance.now() - began)
    talk.session.kill()
  }
  console.log(`from start to verified, median of 9: ${median(times).toFixed(0)} ms; load ${load()}`)
})

it('the host while a coding agent writes 200 MB', async () => {
  const talk = startConversation(standIn, (await startRoute()).url)
  await talk.say('say Hello')
  const delay = monitorEventLoopDelay({ resolution: 1 })
  delay.enable()
  const began = performance.now()
  await talk.say('flood 200')
  const seconds = ((performance.now() - began) / 1000).toFixed(1)
  console.log(
    `200 MB in ${seconds} s; longest wait of anything else ${(delay.max / 1e6).toFixed(0)} ms; load ${load()}`,
  )
})
