import { MONO, SANS } from './letters'
import type { Font, TextWidth } from '../model/block-shape'

const FONTS: Record<Font, string> = {
  label: `400 13px ${SANS}`,
  title: `600 15px ${SANS}`,
  code: `400 12px ${MONO}`,
}

/** Measures texts. Each is measured once, since the blocks of a blueprint share most of theirs. */
export function createTextWidth(): TextWidth {
  const context = document.createElement('canvas').getContext('2d')!
  const widths = new Map<string, number>()
  return (text, font) => {
    if (!text) return 0
    const key = font + text
    let width = widths.get(key)
    if (width === undefined) {
      if (context.font !== FONTS[font]) context.font = FONTS[font]
      widths.set(key, (width = context.measureText(text).width))
    }
    return width
  }
}
