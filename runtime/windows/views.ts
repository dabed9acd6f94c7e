import { createPage } from '../pages/page'
import type { View, Views, Win } from '../types'
import type { StudioWindow } from './window'

/** Pages that lie in a window beside or above its own. */
export function createViews(): Views {
  let lastOrigin = 0
  return {
    create({ bridge, background }) {
      const page = createPage({ name: bridge === 'card' ? 'card' : `a${++lastOrigin}`, bridge })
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
        destroy() {
          view.detach()
          page.destroy()
        },
      }
      return view
    },
  }
}
