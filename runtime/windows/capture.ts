import type { Rect } from '../types'
import type { NativePlace } from './window'

const STUCK_MS = 250

/**
 * A picture of one page in a window, also of a covered or minimised one. `part`: where it lies, if not everywhere;
 * `share`: how much of its width is wanted, from the left.
 */
export async function capture({ engine, host }: NativePlace, part: Promise<Rect> | null, share = 1) {
  const take = async () => (await host.session.send('Page.captureScreenshot', { format: 'png' })).data
  /** A picture of a minimised window can wait for ever; a second request frees both. */
  const taken = (): Promise<string> => {
    let timer: NodeJS.Timeout | undefined
    const again = new Promise<string>((resolve, reject) => {
      timer = setTimeout(() => take().then(resolve, reject), STUCK_MS)
    })
    return Promise.race([take(), again]).finally(() => clearTimeout(timer))
  }
  const [whole, place, { cssLayoutViewport: view }] = await Promise.all([
    // A covered window draws only when a picture is taken, so the first one still shows what was there before.
    taken().then(taken),
    part,
    host.session.send('Page.getLayoutMetrics'),
  ])
  const cut = ({ width, ...rest }: Rect) =>
    engine.browser.extension.call('crop', whole, { ...rest, width: width * share }, view.clientWidth)
  const isWhole = !place && share === 1
  const wanted = isWhole
    ? whole
    : await cut(place ?? { x: 0, y: 0, width: view.clientWidth, height: view.clientHeight })
  const png = Buffer.from(wanted, 'base64')
  // A PNG's size stands at a fixed place in it.
  return { png: new Uint8Array(png), width: png.readUInt32BE(16), height: png.readUInt32BE(20) }
}
