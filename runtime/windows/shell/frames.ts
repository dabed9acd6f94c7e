import type { Tell } from './page'

/** Runs in the shell page: the frames that show the studio's pages. */
export function shellFrames(tell: Tell) {
  const frames = new Map<number, HTMLIFrameElement>()
  let stage: ShadowRoot
  /** The page that had the keyboard last, or was given it while a message box or menu kept it. */
  let last: Element | null = null
  addEventListener('blur', () => (last = stage.activeElement ?? last))

  addEventListener('DOMContentLoaded', () => {
    const main = document.querySelector('#stage')!
    // Frames in a closed root are not among the window's frames, so none of them can find another.
    stage = main.attachShadow({ mode: 'closed' })
    new ResizeObserver(([entry]) => {
      const { width, height } = entry!.contentRect
      tell('size', { width, height })
    }).observe(main)
    tell('ready', null)
  })

  return {
    /** Adds an empty frame above the others. */
    add(id: number, childWindows: boolean, style: Record<string, string>) {
      const frame = document.createElement('iframe')
      const sandbox = 'allow-scripts allow-same-origin allow-forms allow-modals allow-downloads'
      frame.setAttribute('sandbox', childWindows ? `${sandbox} allow-popups allow-popups-to-escape-sandbox` : sandbox)
      // Permissions without an origin would be for the address that the frame begins with, and it begins empty. Only
      // the studio may read the clipboard: what is on it concerns no page of a cluster.
      const studio = location.origin.replace('//shell.', '//app.')
      frame.allow = `clipboard-read ${studio}; clipboard-write *; fullscreen *`
      frame.style.cssText = 'position: absolute; inset: 0; width: 100%; height: 100%; border: 0'
      Object.assign(frame.style, style)
      frames.set(id, frame)
      stage.append(frame)
      return frame
    },
    remove(id: number) {
      frames.get(id)?.remove()
      frames.delete(id)
    },
    style: (id: number, style: Record<string, string>) => void Object.assign(frames.get(id)?.style ?? {}, style),
    /** Gives the keyboard to a page that has just come into its frame: the one before would keep it from the page. */
    focus(id: number) {
      const frame = frames.get(id)
      last = frame ?? last
      frame?.blur()
      frame?.focus()
    },
    /** Remembers which page has the keyboard; calling the answer gives it back, with the cursor where it was. */
    keepFocus() {
      last = stage.activeElement ?? last
      return () => last instanceof HTMLElement && last.focus()
    },
    /** Where the frame lies in the window. */
    place(id: number) {
      const { x, y, width, height } = frames.get(id)!.getBoundingClientRect()
      return { x, y, width, height }
    },
  }
}
