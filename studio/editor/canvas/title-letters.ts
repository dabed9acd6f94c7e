import { LARGEST_TITLE, TITLE_SIZE } from '../model/block-shape'
import type { Camera } from './camera'
import { STILL_AFTER_MS } from './motion'

// Letters of names don't get smaller than this, however far away they are. In window pixels.
export const NAME = 11
export const FRAME_NAME = 15

/** Letter sizes of a frame's name, in canvas pixels as all sizes below. */
const FRAME = { least: 16, most: 30 }

/** Letter size of a block's title. `most` is the largest for which the block has room. */
export const titleSize = (zoom: number, most: number): number => Math.max(TITLE_SIZE, Math.min(most, NAME / zoom))
export const frameTitleSize = (zoom: number): number => Math.max(FRAME.least, Math.min(FRAME.most, FRAME_NAME / zoom))

/**
 * Gives the titles on the page their letter sizes, each time that a zoom has ended. The sizes stand in rules of their
 * own: if blocks inherited them, the browser would work out the style of all that is in the blocks.
 */
export function fitTitles({ view, onMove }: Pick<Camera, 'view' | 'onMove'>): () => void {
  const sheet = new CSSStyleSheet()
  const ruleOf = (selector: string) => sheet.cssRules[sheet.insertRule(`${selector} {}`)] as CSSStyleRule
  const blocks = ruleOf('.blueprint-template .titles b')
  const frames = ruleOf('.blueprint-template .group > header')
  document.adoptedStyleSheets.push(sheet)
  let timer: ReturnType<typeof setTimeout> | undefined
  let fitted = 0

  function fit(zoom: number): void {
    if (zoom === fitted) return
    fitted = zoom
    blocks.style.fontSize = `min(${titleSize(zoom, LARGEST_TITLE)}px, var(--size-from-afar, ${LARGEST_TITLE}px))`
    frames.style.fontSize = `${frameTitleSize(zoom)}px`
  }

  fit(view.zoom)
  const stop = onMove(({ zoom }, how) => {
    clearTimeout(timer)
    if (how === 'jumping') fit(zoom)
    else if (zoom !== fitted) timer = setTimeout(fit, STILL_AFTER_MS, zoom)
  })
  return () => {
    stop()
    clearTimeout(timer)
    document.adoptedStyleSheets = document.adoptedStyleSheets.filter((own) => own !== sheet)
  }
}
