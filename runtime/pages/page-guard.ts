import { keyName } from '#libs/key-name'
import { fieldMenu } from './field-menu'
import { RUNTIME_WORLD } from './page'
import type { Shortcut } from '../desktop/shortcuts'
import type { PagePolicy } from '../types'

/** What the guard tells this process, each as `[type, data]`. */
export interface GuardMessages {
  /** A link or script wants an address of another origin in a window of its own. */
  open: string
  /** A link leads, in this window, to an address with a scheme that no server answers. */
  follow: string
  /** The operator pressed a key or button here: no script of the page can do that. */
  pressed: null
  /** A menu item was chosen, or its keys were pressed; the item's id. */
  press: string
  /** Keys that the page gave up; as in `PagePolicy.keys`. */
  taken: string
  title: string
  /** The keyboard came to this frame; false: it went away. */
  focus: boolean
}

/**
 * Runs in every page and frame, out of the page's reach: keeps the browser's own menu, shortcuts and windows away and
 * says what the operator wants instead.
 */
export const guardScripts = (binding: string) => [
  { source: `(${guard})(${JSON.stringify(binding)}, ${keyName}, ${fieldMenu})`, world: RUNTIME_WORLD },
  { source: `(${openInside})()` },
]

function guard(binding: string, nameOf: typeof keyName, menuFor: typeof fieldMenu) {
  const host = globalThis as unknown as Record<string, (message: string) => void>
  const tell = (type: string, data: unknown) => host[binding]!(JSON.stringify([type, data]))
  const CHILD = 'popup,width=1280,height=900'
  let shortcuts: Shortcut[] = []
  let taken: Shortcut[] = []

  const openBeside = (url: string) => {
    if (new URL(url).origin !== location.origin) return tell('open', url)
    // While the press is handled, a key held with it would make this a window of the browser's own.
    setTimeout(() => window.open(url, '_blank', CHILD))
  }
  addEventListener('kelm-open', (event) => openBeside(String((event as CustomEvent).detail)))
  const openMenu = menuFor((command) => tell('press', command))
  addEventListener('contextmenu', (event) => {
    const [target] = event.composedPath()
    const field = target instanceof Element && target.closest(':read-write, [readonly]')
    if (field && event.isTrusted && !event.defaultPrevented) openMenu(field, event)
    event.preventDefault()
  })
  // A key that is held down was pressed once.
  const pressed = (event: PointerEvent | KeyboardEvent) =>
    event.isTrusted && !('repeat' in event && event.repeat) && tell('pressed', null)
  addEventListener('pointerdown', pressed, { capture: true })
  addEventListener('keydown', pressed, { capture: true })

  const followLink = (event: MouseEvent) => {
    const link = event.composedPath().find((at): at is HTMLAnchorElement => at instanceof HTMLAnchorElement)
    if (event.defaultPrevented || !link?.href || link.hasAttribute('download')) return
    if (event.button > 1 || link.protocol === 'javascript:') return
    const modified = event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey
    const beside = modified || link.target.toLowerCase() === '_blank'
    if (beside) {
      // The second press of a double click opens no second window.
      if (event.detail < 2) openBeside(link.href)
    } else if (!/^(https?|blob|data|about):$/.test(link.protocol)) tell('follow', link.href)
    else return
    event.preventDefault()
  }
  // The page's own handlers come first: they may have a better use for the event.
  const last = (type: 'click' | 'auxclick' | 'dragover' | 'keydown', handler: (event: never) => void) =>
    addEventListener(type, () => addEventListener(type, handler as never, { once: true }), { capture: true })
  last('click', followLink)
  last('auxclick', followLink)
  // A file that is dropped beside its place would open in a window of the browser's own.
  last('dragover', (event: DragEvent) => {
    const { dataTransfer: dragged, target } = event
    if (event.defaultPrevented || !dragged) return
    const place = dragged.types.includes('Files') ? 'input[type="file"]' : 'input, textarea, [contenteditable]'
    if (target instanceof Element && target.closest(place)) return
    event.preventDefault()
    dragged.dropEffect = 'none'
  })

  const find = (among: Shortcut[], event: KeyboardEvent) => {
    const mod = /Mac/.test(navigator.platform) ? event.metaKey : event.ctrlKey
    // Some keyboards have the plus above the equals sign, others on a key of its own.
    const isPlus = event.key === '+'
    const shift = event.shiftKey && !isPlus
    const fitting = among.filter((known) => known.mod === mod && known.shift === shift && known.alt === event.altKey)
    const named = (name: string) => fitting.find(({ key }) => key === name)
    // Some keyboards have the digits above other characters, which can be a shortcut too.
    return named(isPlus ? '=' : nameOf(event)) ?? named(event.code.replace('Digit', ''))
  }
  addEventListener(
    'keydown',
    (event) => {
      const pressed = event.isTrusted && find(taken, event)
      if (!pressed) return
      event.preventDefault()
      event.stopImmediatePropagation()
      if (!event.repeat) tell('taken', pressed.id)
    },
    { capture: true },
  )
  last('keydown', (event: KeyboardEvent) => {
    const pressed = !event.defaultPrevented && event.isTrusted && find(shortcuts, event)
    if (!pressed) return
    event.preventDefault()
    if (pressed.id !== undefined && !event.repeat) tell('press', pressed.id)
  })

  const drawButton = ({ text, keys }: NonNullable<PagePolicy['button']>) => {
    const place = document.createElement('div')
    const button = Object.assign(document.createElement('button'), { textContent: text })
    button.style.cssText = `all: initial; position: fixed; left: 16px; bottom: 16px; z-index: 2147483647; padding: 8px 14px;
      border-radius: 8px; background: #1b1d21; color: #f1f3f5; font: 13px system-ui, sans-serif; cursor: pointer; outline: revert`
    button.addEventListener('click', (event) => event.isTrusted && tell('taken', keys))
    // In a closed shadow root, so that the page's styles and scripts don't reach the button.
    place.attachShadow({ mode: 'closed' }).append(button)
    document.documentElement.append(place)
  }

  // When the keyboard goes to another frame, the browser forgets which element had it here.
  let typing: HTMLElement | null = null
  let focusVisible = false
  addEventListener('focusin', ({ target }) => {
    typing = target instanceof HTMLElement ? target : null
    // What was clicked shows no ring, and gets none when the keyboard comes back.
    focusVisible = typing?.matches(':focus-visible') === true
  })
  const nothingFocused = () => document.activeElement === document.body
  addEventListener('focusout', () =>
    setTimeout(() => {
      if (document.hasFocus() && nothingFocused()) typing = null
    }),
  )
  addEventListener('focus', () => {
    if (nothingFocused() && typing?.isConnected) typing.focus({ preventScroll: true, focusVisible })
    tell('focus', true)
  })
  addEventListener('blur', () => tell('focus', false))

  const watchTitle = () => {
    const say = () => tell('title', document.title)
    const all = { childList: true, subtree: true, characterData: true }
    // Pictures and the like have no head.
    if (document.head) new MutationObserver(say).observe(document.head, all)
    // On the way back the browser shows the title of an earlier page, though this one may stay.
    addEventListener('popstate', say)
    say()
  }
  addEventListener('DOMContentLoaded', () => {
    watchTitle()
    // The browser ignores `autofocus` in frames.
    if (nothingFocused()) document.querySelector<HTMLElement>('[autofocus]')?.focus()
  })

  Object.assign(globalThis, {
    kelmGuard: {
      setShortcuts: (all: Shortcut[]) => void (shortcuts = all),
      take(all: Shortcut[], button?: PagePolicy['button']) {
        taken = all
        if (!button || window !== top) return
        if (document.readyState === 'loading') addEventListener('DOMContentLoaded', () => drawButton(button))
        else drawButton(button)
      },
      /** Asks as the browser would on leaving, but shows nothing. Empty: the page gives no reason. Null: it may go. */
      reasonToStay() {
        const event = document.createEvent('BeforeUnloadEvent') as BeforeUnloadEvent
        event.initEvent('beforeunload', false, true)
        const refused = !dispatchEvent(event)
        return refused || event.returnValue ? String(event.returnValue) : null
      },
    },
  })
}

/** A window opened without a size would be one of the browser's own, with tabs and an address bar. */
function openInside() {
  const { open, dispatchEvent, CustomEvent, URL } = window
  window.open = function (address = '', target, features) {
    const url = new URL(address || 'about:blank', document.baseURI)
    if (url.origin !== location.origin && url.protocol !== 'about:') {
      dispatchEvent(new CustomEvent('kelm-open', { detail: url.href }))
      return null
    }
    const sized = /width|height|popup/.test(features ?? '') ? features : `popup,width=1280,height=900,${features ?? ''}`
    return open.call(window, address, target, sized)
  }
}
