import { afterAll, it } from 'vitest'
import { load, median } from '../support/figures'
import { openMuseum } from '../support/museum'
import { cleanUp } from '../support/studio'

declare global {
  interface Window {
    /** Changes something, and answers how long the page works until that is painted. */
    timeFrame(change: () => void): Promise<number>
  }
}

afterAll(cleanUp)

it('charts of a conversation', async () => {
  const page = await openMuseum('?charts=40')
  await page.evaluate(addTimer)
  for (const gesture of ['scroll', "drag the panel's edge"]) {
    const frames = await page.evaluate(measureFrames, gesture)
    console.log(`40 charts, ${gesture}: longest frame ${Math.max(...frames).toFixed(1)} ms, load ${load()}`)
  }
  await page.goto(page.url().split('?')[0]!)
  await page.evaluate(addTimer)
  const drawn = await page.evaluate(drawLine)
  console.log(
    `a line of 1,200 points: median ${median(drawn).toFixed(1)} ms, at best ${Math.min(...drawn).toFixed(1)} ms`,
  )
})

// These run in the page.

function addTimer(): void {
  const { port1, port2 } = new MessageChannel()
  port1.start()
  window.timeFrame = (change) =>
    new Promise((done) =>
      requestAnimationFrame(() => {
        const began = performance.now()
        change()
        port1.addEventListener('message', () => done(performance.now() - began), { once: true })
        port2.postMessage(null)
      }),
    )
}

/**
 * How long the page works on each frame. The gesture is made several times, and of each of its frames the
 * quickest counts: what else the machine does hits another frame each time.
 */
async function measureFrames(gesture: string): Promise<number[]> {
  const thread = document.querySelector<HTMLElement>('.thread')!
  const quickest = Array<number>(180).fill(Infinity)
  for (let run = 0; run < 7; run++) {
    thread.scrollTop = 0
    thread.style.width = ''
    await new Promise((done) => setTimeout(done, 500))
    for (let frame = 0; frame < quickest.length; frame++) {
      const took = await window.timeFrame(() => {
        if (gesture === 'scroll') thread.scrollTop += 100
        else thread.style.width = `${460 + Math.round(100 * Math.sin(frame / 10))}px`
      })
      quickest[frame] = Math.min(quickest[frame]!, took)
    }
  }
  return quickest
}

/** How long a frame takes in which the line is drawn anew, as its chart gets another width. */
async function drawLine(): Promise<number[]> {
  const section = document.getElementById('line, most')!
  section.scrollIntoView()
  await new Promise((done) => setTimeout(done, 1500))
  const box = section.querySelector<HTMLElement>('div:last-child')!
  const times: number[] = []
  for (let run = 0; run < 41; run++) {
    times.push(await window.timeFrame(() => (box.style.width = `${700 + run}px`)))
  }
  return times
}
