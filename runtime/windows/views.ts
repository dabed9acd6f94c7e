import { createHash } from 'node:crypto'
import { createPage, RUNTIME_WORLD } from '../pages/page'
import type { View, Views, Win } from '../types'
import type { StudioWindow } from './window'

/** A name for an origin: the same in every run, or the page would find the storage of another one. */
const nameOf = (store: string) => `a${createHash('sha256').update(store).digest('hex').slice(0, 32)}`

/** The second frame begins when the first one has been handed on. */
const DRAWN = 'new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn)))'

/** Pages that lie in a window beside or above its own. */
export function createViews(): Views {
  return {
    create({ bridge, store, background }) {
      const page = createPage({ name: store === undefined ? 'card' : nameOf(store), bridge })
      const style: Record<string, string> = { background: background ?? 'transparent' }
      let window: StudioWindow | null = null
      const restyle = (changes: Record<string, string>) => {
        Object.assign(style, changes)
        window?.restyle(page, changes)
      }

      const view: View = {
        page,
        attach(to: Win) {
          view.detach()
          window = to as StudioWindow
          window.add(page, { ...style, zoom: String(page.zoom()) })
        },
        detach() {
          window?.remove(page)
          window = null
        },
        setBounds({ x, y, width, height }) {
          // The page's zoom is that of its frame, and so holds for the frame's own measures, too.
          const points = (value: number) => `${value / page.zoom()}px`
          restyle({ left: points(x), top: points(y), width: points(width), height: points(height) })
        },
        setVisible: (visible) => restyle({ visibility: visible ? 'visible' : 'hidden' }),
        setPressable: (pressable) => restyle({ pointerEvents: pressable ? 'auto' : 'none' }),
        async drawn() {
          await page.place?.frames.evaluate(page.place.frame, RUNTIME_WORLD, DRAWN).catch(() => {})
        },
        destroy() {
          view.detach()
          page.destroy()
        },
      }
      return view
    },
  }
}
