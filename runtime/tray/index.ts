import { readFileSync } from 'node:fs'
import type { Trays } from '../types'
import { connectBus } from './bus'
import { createBusMenu, MENU } from './bus-menu'
import { variant } from './bus-wire'
import { readPng } from './png'

const WATCHER = 'org.kde.StatusNotifierWatcher'
const ITEM_PATH = '/StatusNotifierItem'
const MENU_PATH = '/MenuBar'

/** Icons in the status area of Linux desktops: panels read them from the session bus. */
export const trays: Trays = {
  async create({ id, icon, tooltip }) {
    if (process.platform !== 'linux') throw new Error('this version cannot show an icon in the status area')
    const { width, height, argb } = readPng(readFileSync(icon))
    // One connection for each icon: closing it takes the icon away.
    const bus = await connectBus()
    const menu = createBusMenu((revision) => bus.signal(MENU_PATH, MENU, 'LayoutUpdated', 'ui', [revision, 0]))
    bus.serve(MENU_PATH, menu.service)
    bus.serve(ITEM_PATH, {
      properties: {
        Category: variant('s', 'ApplicationStatus'),
        Id: variant('s', id),
        Title: variant('s', tooltip),
        Status: variant('s', 'Active'),
        WindowId: variant('i', 0),
        IconName: variant('s', ''),
        IconPixmap: variant('a(iiay)', [[width, height, argb]]),
        OverlayIconName: variant('s', ''),
        AttentionIconName: variant('s', ''),
        ToolTip: variant('(sa(iiay)ss)', ['', [], tooltip, '']),
        ItemIsMenu: variant('b', true),
        Menu: variant('o', MENU_PATH),
      },
      methods: Object.fromEntries(
        ['Activate', 'SecondaryActivate', 'ContextMenu', 'Scroll'].map((press) => [press, ['', () => []]]),
      ),
    })
    const register = () =>
      bus
        .call({
          destination: WATCHER,
          path: '/StatusNotifierWatcher',
          interface: WATCHER,
          member: 'RegisterStatusNotifierItem',
          signature: 's',
          body: [ITEM_PATH],
        })
        .catch(() => {})
    try {
      // A panel that starts later, or anew, knows no icons.
      await bus.follow(WATCHER, (owner) => owner && register())
      await register()
    } catch (error) {
      bus.close()
      throw error
    }
    return { setMenu: menu.set, destroy: bus.close }
  },
}
