import { Message, sessionBus } from 'dbus-next'
import type { MessageBus } from 'dbus-next'
import { readFileSync } from 'node:fs'
import { createService } from './bus-service'
import { readPng } from './png'
import { createBusMenu } from './bus-menu'
import type { Trays } from '../types'

const WATCHER = 'org.kde.StatusNotifierWatcher'
const ITEM_PATH = '/StatusNotifierItem'
const MENU_PATH = '/MenuBar'

/** Icons in the status area of Linux desktops: panels read them from the session bus. */
export const trays: Trays = {
  async create({ icon, tooltip }) {
    if (process.platform !== 'linux') throw new Error('this version cannot show an icon in the status area')
    const { width, height, argb } = readPng(readFileSync(icon))
    const pixmap = [[width, height, argb]]
    const menu = createBusMenu()
    const item = createService('org.kde.StatusNotifierItem', {
      properties: {
        Category: ['s', 'ApplicationStatus'],
        Id: ['s', 'kelm-studio'],
        Title: ['s', tooltip],
        Status: ['s', 'Active'],
        WindowId: ['i', 0],
        IconName: ['s', ''],
        IconPixmap: ['a(iiay)', pixmap],
        OverlayIconName: ['s', ''],
        AttentionIconName: ['s', ''],
        ToolTip: ['(sa(iiay)ss)', ['', [], tooltip, '']],
        ItemIsMenu: ['b', true],
        Menu: ['o', MENU_PATH],
      },
      methods: {
        Activate: ['ii', '', () => {}],
        SecondaryActivate: ['ii', '', () => {}],
        ContextMenu: ['ii', '', () => {}],
        Scroll: ['is', '', () => {}],
      },
      signals: { NewIcon: '', NewToolTip: '', NewStatus: 's' },
    })

    // One connection for each icon: closing it takes the icon away.
    const bus = sessionBus()
    const lost = new Promise<never>((_, reject) => bus.on('error', reject))
    bus.export(MENU_PATH, menu.service.exported)
    bus.export(ITEM_PATH, item.exported)
    try {
      await Promise.race([register(bus), lost])
      await followPanel(bus)
    } catch (error) {
      bus.disconnect()
      throw error
    }
    return { setMenu: menu.set, destroy: () => bus.disconnect() }
  },
}

const register = (bus: MessageBus) =>
  bus.call(
    new Message({
      destination: WATCHER,
      path: '/StatusNotifierWatcher',
      interface: WATCHER,
      member: 'RegisterStatusNotifierItem',
      signature: 's',
      body: [ITEM_PATH],
    }),
  )

/** A panel that starts anew knows no icons. */
async function followPanel(bus: MessageBus): Promise<void> {
  const names = await bus.getProxyObject('org.freedesktop.DBus', '/org/freedesktop/DBus')
  names.getInterface('org.freedesktop.DBus').on('NameOwnerChanged', (name: string, _before: string, owner: string) => {
    if (name === WATCHER && owner) register(bus).catch(() => {})
  })
}
