import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { afterAll, describe, it } from 'vitest'
import { createSourceTools } from '../../host/assistant/engines/source-tools'
import { startModel } from '../../packages/scripted-engines/model'
import { openPanel, STUDIOS } from '../support/assistant-panel'
import { PROGRAMS, STAND_INS, startConversation, startRoute } from '../support/engines'
import { load, median } from '../support/figures'
import { cleanUp, endLater, newDataDir, until } from '../support/studio'

// "npm run engines -- bench" measures the makers' own programs, too.
afterAll(cleanUp)

/** What anything else in the host waited for, at the longest. */
async function longestWait(during: () => Promise<unknown>): Promise<string> {
  const delay = monitorEventLoopDelay({ resolution: 1 })
  delay.enable()
  const began = performance.now()
  await during()
  const seconds = ((performance.now() - began) / 1000).toFixed(1)
  return `${seconds} s; longest wait of anything else ${(delay.max / 1e6).toFixed(0)} ms; load ${load()}`
}

it.each(PROGRAMS)('$name until it is believed', async (program) => {
  const { url } = await startRoute()
  const model = await startModel()
  endLater(model.close)
  const times: number[] = []
  for (let run = 0; run < 5; run++) {
    const began = performance.now()
    const talk = startConversation(program, url, { modelUrl: model.url })
    talk.session.send('say Hello')
    await until(() => talk.heard.verified.length)
    times.push(performance.now() - began)
    talk.session.kill()
  }
  console.log(`${program.name}, from start to verified, median of 5: ${median(times).toFixed(0)} ms; load ${load()}`)
})

describe.each(STUDIOS)('with $name', ({ programs }) => {
  it('from a question to its card', async () => {
    const panel = await openPanel(programs)
    for (const { id, name } of programs) {
      const times: number[] = []
      for (let run = 0; run < 5; run++) {
        await panel.startOn(id)
        await panel.hands.mouse.press('Build a new flow')
        const card = await until(panel.asking)
        const drawn = await card.evaluate(async () => {
          const painted = () => performance.getEntriesByName('first-contentful-paint')[0]
          while (!painted()) await new Promise((later) => setTimeout(later, 20))
          return performance.timeOrigin + painted()!.startTime
        })
        await panel.hands.mouse.answer('Not now')
        const asked = (await panel.turn()).find(({ type }) => type === 'approval-needed')!
        // None was drawn in time: a box of the system has asked.
        times.push(card.url().includes('/card/') ? drawn - asked.at! : Infinity)
      }
      console.log(`${name}, from question to drawn card, median of 5: ${median(times).toFixed(0)} ms; load ${load()}`)
    }
  })
})

describe.each(Object.values(STAND_INS))('$name', (standIn) => {
  it('the host while it writes 200 MB', async () => {
    const talk = startConversation(standIn, (await startRoute()).url)
    await talk.say('say Hello')
    console.log(`${standIn.name}, 200 MB in ${await longestWait(() => talk.say('flood 200'))}`)
  })
})

it('the host while 2,000 files are searched', async () => {
  const workspace = newDataDir()
  const line = `${'the quick brown fox jumps over the lazy dog '.repeat(5)}\n`
  for (let file = 0; file < 2000; file++) writeFileSync(join(workspace, `${file}.blueprint`), line.repeat(450))
  const { call } = createSourceTools({ workspace, pluginDir: workspace })
  console.log(`2,000 files of 100 KB in ${await longestWait(() => call('source_search', { text: 'a cat' }))}`)
})
