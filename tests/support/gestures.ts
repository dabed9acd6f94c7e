import type { CDPSession, Page } from 'playwright-core'

const FRAME = 1000 / 60
const sleep = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))

export type Place = readonly [x: number, y: number]

export interface Smoothness {
  /** Frames that came too late, in percent. */
  late: number
  /** The longest frame, in milliseconds. */
  worst: number
}

declare global {
  interface Window {
    benchFrames: number[]
  }
}

/** Runs in the page before its own scripts. */
export function noteFrames(): void {
  window.benchFrames = []
  const note = (time: number) => {
    window.benchFrames.push(time)
    requestAnimationFrame(note)
  }
  requestAnimationFrame(note)
}

/** A hand on the mouse: it moves 60 times a second whether or not the page keeps up. */
export function createHand(page: Page, browser: CDPSession) {
  const mouse = (type: string, [x, y]: Place, more: object = {}) =>
    browser.send('Input.dispatchMouseEvent', { type, x, y, ...more } as never)
  const settle = () =>
    page.evaluate(async () => {
      for (let frame = 0; frame < 2; frame++) await new Promise(requestAnimationFrame)
      await new Promise((done) => setTimeout(done, 100))
    })

  /** How smooth the page is while something is sent to it 60 times a second. */
  async function watch(ms: number, send: (part: number) => Promise<unknown>): Promise<Smoothness> {
    await settle()
    const from = await page.evaluate(() => performance.now())
    const start = performance.now()
    const steps = Math.round(ms / FRAME)
    const sent: Promise<unknown>[] = []
    for (let step = 1; step <= steps; step++) {
      await sleep(Math.max(0, start + step * FRAME - performance.now()))
      sent.push(send(step / steps))
    }
    await Promise.all(sent)
    const times = await page.evaluate(async (from) => {
      for (let frame = 0; frame < 2; frame++) await new Promise(requestAnimationFrame)
      return window.benchFrames.filter((time) => time >= from)
    }, from)
    const frames = times.slice(1).map((time, index) => time - times[index]!)
    return {
      late: (100 * frames.filter((took) => took > FRAME + 1).length) / frames.length,
      worst: Math.max(...frames),
    }
  }

  return {
    mouse,
    settle,
    watch,

    /** Holds a button at a place and swings the mouse about it, ending a little off. */
    async swing(ms: number, [x, y]: Place, [width, height]: Place): Promise<Smoothness> {
      const at = (part: number): Place => [
        x + width * Math.sin(part * 2 * Math.PI) + 40 * part,
        y + height * Math.sin(part * 4 * Math.PI) + 40 * part,
      ]
      await mouse('mouseMoved', [x, y])
      await mouse('mousePressed', [x, y], { button: 'left', buttons: 1, clickCount: 1 })
      const frames = await watch(ms, (part) => mouse('mouseMoved', at(part), { button: 'left', buttons: 1 }))
      await mouse('mouseReleased', at(1), { button: 'left', clickCount: 1 })
      await settle()
      return frames
    },

    /** Draws a rubber band. */
    async band(from: Place, to: Place): Promise<void> {
      const held = { button: 'right', buttons: 2, clickCount: 1 }
      await mouse('mousePressed', from, held)
      await mouse('mouseMoved', to, held)
      await mouse('mouseReleased', to, { ...held, buttons: 0 })
      await settle()
    },

    /** Turns the wheel with Ctrl held, as a pinch on a touchpad does, until the zoom is so many times what it was. */
    zoom: (ms: number, place: Place, times: number): Promise<Smoothness> => {
      const deltaY = -Math.log(times) / 0.012 / Math.round(ms / FRAME)
      return watch(ms, () => mouse('mouseWheel', place, { deltaX: 0, deltaY, modifiers: 2 }))
    },
  }
}
