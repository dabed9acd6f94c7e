import type { Service } from './bus'
import { variant } from './bus-wire'
import type { Variant } from './bus-wire'
import type { MenuItem } from '../types'

type Layout = [id: number, properties: Record<string, Variant>, children: Variant<Layout>[]]
export const MENU = 'com.canonical.dbusmenu'
const LAYOUT = '(ia{sv}av)'

/** A menu as panels ask for it over the bus: they draw it, and tell which item was clicked. */
export function createBusMenu(changed: (revision: number) => void) {
  let revision = 1
  // Ids are never used twice: a click that was on its way while the menu changed must not hit another item.
  let lastId = 0
  let clicks = new Map<number, () => void>()
  let root: Layout = [0, { 'children-display': variant('s', 'submenu') }, []]

  const childrenOf = (items: readonly MenuItem[]): Layout[2] =>
    items.map((item) => {
      const id = ++lastId
      if (item.click && item.enabled !== false) clicks.set(id, item.click)
      return variant(LAYOUT, [id, propertiesOf(item), childrenOf(item.submenu ?? [])])
    })
  const all = (at = root): Layout[] => [at, ...at[2].flatMap(({ value }) => all(value))]
  const find = (id: number): Layout => all().find((item) => item[0] === id) ?? [id, {}, []]
  const press = (id: number, event: string): [] => {
    if (event === 'clicked') clicks.get(id)?.()
    return []
  }

  const service = {
    properties: {
      Version: variant('u', 3),
      TextDirection: variant('s', 'ltr'),
      Status: variant('s', 'normal'),
      IconThemePath: variant('as', []),
    },
    methods: {
      GetLayout: [`u${LAYOUT}`, (id: number) => [revision, find(id)]],
      GetGroupProperties: [
        'a(ia{sv})',
        (ids: number[]) => [
          all()
            .filter(([id]) => ids.length === 0 || ids.includes(id))
            .map(([id, properties]) => [id, properties]),
        ],
      ],
      GetProperty: ['v', (id: number, name: string) => [find(id)[1][name] ?? variant('s', '')]],
      Event: ['', press],
      EventGroup: [
        'ai',
        (events: [number, string][]) => {
          for (const [id, event] of events) press(id, event)
          return [[]]
        },
      ],
      AboutToShow: ['b', () => [false]],
      AboutToShowGroup: ['aiai', () => [[], []]],
    },
  } satisfies Service

  return {
    service,
    set(items: readonly MenuItem[]): void {
      clicks = new Map()
      root = [0, root[1], childrenOf(items)]
      changed(++revision)
    },
  }
}

function propertiesOf({ label = '', type, checked, enabled = true, icon, submenu }: MenuItem): Record<string, Variant> {
  if (type === 'separator') return { type: variant('s', 'separator') }
  return {
    // A single underscore would underline the letter after it.
    label: variant('s', label.replaceAll('_', '__')),
    enabled: variant('b', enabled),
    ...(icon && { 'icon-data': variant('ay', Buffer.from(icon.slice(icon.indexOf(',') + 1), 'base64')) }),
    ...(submenu && { 'children-display': variant('s', 'submenu') }),
    ...(type === 'checkbox' && {
      'toggle-type': variant('s', 'checkmark'),
      'toggle-state': variant('i', checked ? 1 : 0),
    }),
  }
}
