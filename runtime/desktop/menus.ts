import type { Frames } from '../browser/frames'
import { RUNTIME_WORLD } from '../pages/page'
import type { DrawnItem } from '../windows/shell/menu'
import { changeVisibility } from './mac-visibility'
import type { Change } from './mac-visibility'
import { parseKeys, showKeys } from './shortcuts'
import type { Shortcut } from './shortcuts'
import type { Dialogs, MenuItem, Menus, Role } from '../types'
import type { StudioWindow } from '../windows/window'

interface RoleRow {
  label: string
  keys?: string
  /** An editing command. The browser does it by itself on the keys; only a click on the item needs help. */
  edit?: string
  run?(window: StudioWindow): void
}

const ZOOM_STEP = 1.2
const zoomBy =
  (factor: number) =>
  ({ front }: StudioWindow) =>
    front.setZoom(front.zoom() * factor)
const visibility =
  (change: Change) =>
  ({ native }: StudioWindow) =>
    native ? changeVisibility(change, native.engine.browser.pid) : undefined

const ROLES: Record<Exclude<Role, 'about' | 'quit' | 'hide'>, RoleRow> = {
  undo: { label: 'Undo', keys: 'Mod+Z', edit: 'undo' },
  redo: { label: 'Redo', keys: 'Mod+Shift+Z', edit: 'redo' },
  cut: { label: 'Cut', keys: 'Mod+X', edit: 'cut' },
  copy: { label: 'Copy', keys: 'Mod+C', edit: 'copy' },
  paste: { label: 'Paste', keys: 'Mod+V', edit: 'paste' },
  selectAll: { label: 'Select All', keys: 'Mod+A', edit: 'selectAll' },
  reload: { label: 'Reload', keys: 'Mod+R', run: ({ front }) => front.reload() },
  forceReload: { label: 'Force Reload', keys: 'Mod+Shift+R', run: ({ front }) => front.reload() },
  zoomReset: { label: 'Actual Size', keys: 'Mod+0', run: ({ front }) => front.setZoom(1) },
  zoomIn: { label: 'Zoom In', keys: 'Mod+Plus', run: zoomBy(ZOOM_STEP) },
  zoomOut: { label: 'Zoom Out', keys: 'Mod+-', run: zoomBy(1 / ZOOM_STEP) },
  fullscreen: { label: 'Toggle Full Screen', keys: 'F11', run: (window) => window.toggle('fullscreen') },
  devTools: { label: 'Toggle Developer Tools', keys: 'Mod+Shift+I', run: (window) => window.openDevTools() },
  minimize: { label: 'Minimize', keys: 'Mod+M', run: (window) => window.toggle('minimized') },
  zoom: { label: 'Zoom', run: (window) => window.toggle('maximized') },
  close: { label: 'Close Window', keys: 'Mod+W', run: (window) => window.close() },
  hideOthers: { label: 'Hide Others', keys: 'Mod+Alt+H', run: visibility('hideOthers') },
  showAll: { label: 'Show All', run: visibility('showAll') },
}

/** Keys that work whether or not the application's menu has them. */
const ALWAYS: Record<string, (window: StudioWindow) => void> = {
  'Mod+W': ROLES.close.run!,
  F5: ROLES.reload.run!,
  F10: (window) => void window.shell('kelmShell.useMenu()').catch(() => {}),
}

/** What the menu of a text field does, by role. */
const IN_FIELDS = (['cut', 'copy', 'paste'] as const).map((role) => {
  const { edit, keys } = ROLES[role]
  return [role, (window: StudioWindow) => window.edit(edit!, parseKeys(keys!))] as const
})

/** Keys with which the browser would reload, close or open something of its own; the application's menu decides. */
const KEPT_FROM_BROWSER = [
  'Mod+N',
  'Mod+Shift+N',
  'Mod+T',
  'Mod+Shift+T',
  'Mod+R',
  'Mod+Shift+R',
  'Mod+F5',
  'Shift+F5',
  'Mod+P',
  'Mod+Shift+W',
  'Mod+S',
  'Mod+O',
  'Mod+U',
  'Mod+H',
  'Mod+J',
  'Mod+D',
  'Mod+Shift+I',
  'Mod+Shift+J',
  'Mod+Shift+C',
  'Mod+Plus',
  'Mod+-',
  'Mod+0',
  'F11',
  'F12',
].map((keys) => parseKeys(keys))

export function createMenus({
  name,
  quit,
  dialogs,
  windows,
  mac = process.platform === 'darwin',
}: {
  name: string
  quit: () => void
  dialogs: Dialogs
  windows: () => StudioWindow[]
  mac?: boolean
}) {
  let drawn: DrawnItem[] = []
  let shortcuts: Shortcut[] = []
  let actions = new Map<string, (window: StudioWindow) => void>()
  let about = [name]

  const roles: Record<Role, RoleRow> = {
    ...ROLES,
    quit: { label: 'Quit', keys: 'Mod+Q', run: quit },
    hide: { label: `Hide ${name}`, keys: 'Mod+H', run: visibility('hide') },
    about: {
      label: `About ${name}`,
      run: (window) => {
        const [message = name, ...detail] = about
        void dialogs.message({ kind: 'info', message, detail: detail.join('\n'), buttons: ['OK'] }, window)
      },
    },
  }

  /** `path` names an item by its labels: it means the same after the menu was rebuilt under the operator's pointer. */
  const build = (items: MenuItem[], path: string, own: Shortcut[], found: typeof actions): DrawnItem[] =>
    items.map((item, index) => {
      const role = item.role && roles[item.role]
      const label = item.label ?? role?.label ?? ''
      let id = `${path}/${label || index}`
      // Two blueprints can have one title.
      while (found.has(id)) id += '+'
      const keys = item.accelerator ?? role?.keys
      const { enabled = true, submenu, type = 'item', click } = item
      const run = click ? () => click() : role?.run
      if (run && enabled) found.set(id, run)
      if (role?.edit) found.set(id, (window) => window.edit(role.edit!, parseKeys(role.keys!)))
      if (keys && run && enabled) own.push(parseKeys(keys, id))
      return {
        id,
        label,
        kind: type,
        checked: item.checked === true,
        enabled,
        keys: keys ? showKeys(keys, mac) : '',
        icon: item.icon,
        items: submenu && build(submenu, id, own, found),
      }
    })

  const menuCall = () => `kelmShell.setMenu(${JSON.stringify(drawn)})`
  const shortcutCall = () => `kelmGuard.setShortcuts(${JSON.stringify(shortcuts)})`
  const quietly = (done: Promise<unknown>) => void done.catch(() => {})

  /** Tells a document the keys of the menu; a new one knows none yet. */
  const arm = (frames: Frames, frame: string) => quietly(frames.evaluate(frame, RUNTIME_WORLD, shortcutCall()))

  const use = (items: MenuItem[]) => {
    const own: Shortcut[] = []
    actions = new Map([...Object.entries(ALWAYS), ...IN_FIELDS])
    drawn = build(items, '', own, actions)
    const always = Object.keys(ALWAYS).map((keys) => parseKeys(keys, keys))
    shortcuts = [...own, ...always, ...KEPT_FROM_BROWSER]
  }
  // Without a menu of the application's own no bar is drawn, but its usual keys work.
  use((Object.keys(roles) as Role[]).map((role) => ({ role })))
  drawn = []

  const menus: Menus = {
    setApplicationMenu(items) {
      use(items)
      for (const window of windows()) {
        quietly(window.shell(menuCall()))
        const frames = window.native?.engine.frames
        for (const frame of frames?.all() ?? []) arm(frames!, frame)
      }
    },
    setAbout: (lines) => void (about = lines),
  }
  return {
    menus,
    press: (id: string, window: StudioWindow) => actions.get(id)?.(window),
    /** A window's shell page is new and has no menu yet. */
    draw: (window: StudioWindow) => quietly(window.shell(menuCall())),
    arm,
  }
}
