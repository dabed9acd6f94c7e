import { Variant } from 'dbus-next'
import { createService } from './bus-service'
import type { MenuItem } from '../types'

type Layout = [id: number, properties: Record<string, Variant>, children: Variant<Layout>[]]
const LAYOUT = '(ia{sv}av)'

/** A menu as panels ask for it over the bus: they draw it, and tell which item was clicked. */
export function createBusMenu() {
  let revision = 1
  // Ids are never used twice: a click that was on its way while the menu changed must not hit another item.
  let lastId = 0
  let clicks = new Map<number, () => void>()
  let root: Layout = [0, { 'children-display': new Variant('s', 'submenu') }, []]

  const childrenOf = (items: readonly MenuItem[]): Layout[2] =>
    items.map((item) => {
      const id = ++lastId
      if (item.click && item.enabled !== false) clicks.set(id, item.click)
      return new Variant(LAYOUT, [id, propertiesOf(item), childrenOf(item.submenu ?? [])])
    })
  const all = (at = root): Layout[] => [at, ...at[2].flatMap(({ value }) => all(value))]
  const find = (id: number): Layout => all().find((item) => item[0] === id) ?? [id, {}, []]
  const press = (id: number, event: string): void => void (event === 'clicked' && clicks.get(id)?.())

  const service = createService('com.canonical.dbusmenu', {
    properties: { Version: ['u', 3], TextDirection: ['s', 'ltr'], Status: ['s', 'normal'], IconThemePath: ['as', []] },
    methods: {
      GetLayout: ['iias', `u${LAYOUT}`, (id: number) => [revision, find(id)]],
      GetGroupProperties: [
        'aias',
        'a(ia{sv})',
        (ids: number[]) =>
          all()
            .filter(([id]) => ids.length === 0 || ids.includes(id))
            .map(([id, properties]) => [id, properties]),
      ],
      GetProperty: ['is', 'v', (id: number, name: string) => find(id)[1][name] ?? new Variant('s', '')],
      Event: ['isvu', '', press],
      EventGroup: [
        'a(isvu)',
        'ai',
        (events: [number, string][]) => {
          for (const [id, event] of events) press(id, event)
          return []
        },
      ],
      AboutToShow: ['i', 'b', () => false],
      AboutToShowGroup: ['ai', 'aiai', () => [[], []]],
    },
    signals: { LayoutUpdated: 'ui' },
  })

  return {
    service,
    set(items: readonly MenuItem[]): void {
      clicks = new Map()
      root = [0, root[1], childrenOf(items)]
      service.emit('LayoutUpdated', ++revision, 0)
    },
  }
}

function propertiesOf({ label = '', type, checked, enabled = true, icon, submenu }: MenuItem): Record<string, Variant> {
  if (type === 'separator') return { type: new Variant('s', 'separator') }
  return {
    // A single underscore would underline the letter after it.
    label: new Variant('s', label.replaceAll('_', '__')),
    enabled: new Variant('b', enabled),
    ...(icon && { 'icon-data': new Variant('ay', Buffer.from(icon.slice(icon.indexOf(',') + 1), 'base64')) }),
    ...(submenu && { 'children-display': new Variant('s', 'submenu') }),
    ...(type === 'checkbox' && {
      'toggle-type': new Variant('s', 'checkmark'),
      'toggle-state': new Variant('i', checked ? 1 : 0),
    }),
  }
}
