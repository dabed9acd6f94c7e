/** Keys that do something other than what the page or the browser would do with them. */
export interface Shortcut {
  /** `KeyboardEvent.key`, in lower case. */
  key: string
  mod: boolean
  shift: boolean
  alt: boolean
  /** The page reports a press by this id. Keys without one are only kept from the browser. */
  id?: string
}

const NAMED: Record<string, string> = { plus: '=', comma: ',', period: '.', space: ' ', esc: 'escape' }
const SHOWN: Record<string, string> = { plus: '+', comma: ',' }
const MAC_SIGNS: Record<string, string> = { Mod: '⌘', Shift: '⇧', Alt: '⌥' }

/** Reads keys as menus write them: "Mod+Shift+F", "Mod+Comma". */
export function parseKeys(keys: string, id?: string): Shortcut {
  const parts = keys.toLowerCase().split('+')
  const key = parts.pop()!
  const has = (...names: string[]) => names.some((name) => parts.includes(name))
  return {
    key: NAMED[key] ?? key,
    mod: has('mod', 'ctrl', 'control', 'cmd', 'command', 'cmdorctrl', 'commandorcontrol'),
    shift: has('shift'),
    alt: has('alt', 'option'),
    id,
  }
}

export function showKeys(keys: string, mac: boolean): string {
  const parts = keys.split('+').map((part) => SHOWN[part.toLowerCase()] ?? part)
  return mac ? parts.map((part) => MAC_SIGNS[part] ?? part).join('') : parts.join('+').replace('Mod', 'Ctrl')
}
