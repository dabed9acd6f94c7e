import { keyName } from '#libs/key-name'
import type { DirectiveBinding, ObjectDirective } from 'vue'
import { dialogAbove } from '../dialogs/dialog-focus'
import type { TapElement, TapHandler } from './tap-events'

type KeyHandler = (event: KeyboardEvent) => unknown
type KeyName =
  | 'space'
  | 'enter'
  | 'ctrlenter'
  | 'ctrls'
  | 'esc'
  | 'backspace'
  | 'tab'
  | 'up'
  | 'down'
  | 'left'
  | 'right'
  | 'afterupdown'
  | 'afterrightleft'
  | 'anykeypressed'
export type KeyHandlers = Partial<Record<KeyName, KeyHandler>>

interface KeyRow {
  name: KeyName
  pressed(event: KeyboardEvent): boolean
  /** Keeps the browser from acting on the key too. */
  takes?(event: KeyboardEvent): boolean
  next?: KeyName
}

const key = (wanted: string) => (event: KeyboardEvent) => event.key === wanted
const always = () => true
const outsideFields = ({ target }: Event) =>
  !(target instanceof Element && ['input', 'text', 'textarea'].includes(target.tagName.toLowerCase()))

// The order counts: Ctrl+Enter is also an Enter.
const KEYS: readonly KeyRow[] = [
  { name: 'space', pressed: key(' '), takes: outsideFields },
  { name: 'ctrlenter', pressed: (event) => event.ctrlKey && event.key === 'Enter' },
  { name: 'ctrls', pressed: (event) => event.ctrlKey && keyName(event) === 's', takes: always },
  { name: 'esc', pressed: key('Escape') },
  { name: 'backspace', pressed: key('Backspace') },
  { name: 'tab', pressed: key('Tab') },
  { name: 'down', pressed: key('ArrowDown'), takes: always, next: 'afterupdown' },
  { name: 'up', pressed: key('ArrowUp'), takes: always, next: 'afterupdown' },
  { name: 'right', pressed: key('ArrowRight'), takes: always, next: 'afterrightleft' },
  { name: 'left', pressed: key('ArrowLeft'), takes: always, next: 'afterrightleft' },
  { name: 'enter', pressed: key('Enter') },
  { name: 'anykeypressed', pressed: always },
]

/** Elements that handle keys, oldest first. Only the newest gets them, and none that lies below a dialog. */
const holders: { element: Element; handlers: KeyHandlers }[] = []

function onKeydown(event: KeyboardEvent): void {
  const handlers = holders.findLast(({ element }) => !dialogAbove(element))?.handlers
  if (!handlers) return
  for (const { name, pressed, takes, next } of KEYS) {
    const handler = handlers[name]
    if (!handler || !pressed(event)) continue
    if (takes?.(event)) event.preventDefault()
    handler(event)
    if (next) handlers[next]?.(event)
  }
}

const keys: ObjectDirective<Element, KeyHandlers | null | undefined> = {
  mounted(element, { value }) {
    if (!value) return
    if (holders.length === 0) window.addEventListener('keydown', onKeydown)
    holders.push({ element, handlers: value })
  },
  updated(element, { value }) {
    const holder = holders.find((held) => held.element === element)
    if (holder) holder.handlers = value ?? {}
  },
  unmounted(element) {
    const index = holders.findIndex((held) => held.element === element)
    if (index < 0) return
    holders.splice(index, 1)
    if (holders.length === 0) window.removeEventListener('keydown', onKeydown)
  },
}

function tapDirective(name: string): ObjectDirective<Element, TapHandler> {
  const keep = (element: Element, { value }: DirectiveBinding<TapHandler>) => {
    const target = element as TapElement
    target[`_${name}`] = value
  }
  return { mounted: keep, updated: keep }
}

export const directives = {
  keys,
  tap: tapDirective('tap'),
  tapAlt: tapDirective('tapAlt'),
  tapDown: tapDirective('tapDown'),
  tapShift: tapDirective('tapShift'),
  contextmenu: tapDirective('contextmenu'),
}

declare module 'vue' {
  interface GlobalDirectives {
    vKeys: typeof directives.keys
    vTap: typeof directives.tap
    vTapAlt: typeof directives.tapAlt
    vTapDown: typeof directives.tapDown
    vTapShift: typeof directives.tapShift
    vContextmenu: typeof directives.contextmenu
  }
}
