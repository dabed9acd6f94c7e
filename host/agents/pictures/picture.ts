import type { Page } from '#runtime/types'

const PICTURE_MS = 15_000

/** A picture as tools hand it on. The wires are one pixel wide, and a format with losses would blur them. */
export interface Picture {
  /** Base64. */
  data: string
  mimeType: 'image/png'
  width: number
  height: number
}

/** `what` names the window in the message of a failure; `share`: how much of the page's width, from the left. */
export async function takePicture(page: Page, what: string, share?: number): Promise<Picture> {
  let timer: NodeJS.Timeout | undefined
  const late = new Promise<never>((_, reject) => {
    timer = setTimeout(
      () => reject(new Error(`${what} gave no picture within ${PICTURE_MS / 1000} seconds`)),
      PICTURE_MS,
    )
  })
  const { png, width, height } = await Promise.race([page.capture(share), late]).finally(() => clearTimeout(timer))
  if (width === 0 || height === 0) throw new Error(`${what} produced an empty capture`)
  return { data: Buffer.from(png).toString('base64'), mimeType: 'image/png', width, height }
}

/** Asks again and again until the answer fits or the time is over, and gives the last one. */
export async function askUntil<T>(ask: () => Promise<T>, fits: (answer: T) => boolean, withinMs: number): Promise<T> {
  const until = Date.now() + withinMs
  for (;;) {
    const answer = await ask()
    if (fits(answer) || Date.now() >= until) return answer
    await new Promise((resolve) => setTimeout(resolve, ASK_AGAIN_MS))
  }
}
const ASK_AGAIN_MS = 250
