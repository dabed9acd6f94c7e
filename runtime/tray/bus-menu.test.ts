import type { Variant } from 'dbus-next'
import { expect, test, vi } from 'vitest'
import { createBusMenu } from './bus-menu'

type Item = [id: number, properties: Record<string, Variant>, children: Variant<Item>[]]

test('a panel draws the menu and tells what was clicked; a click on an older menu hits nothing', () => {
  const menu = createBusMenu()
  const panel = menu.service.exported as unknown as {
    GetLayout(id: number, depth: number, names: string[]): [revision: number, root: Item]
    Event(id: number, event: string, data: unknown, time: number): void
  }
  const read = () => panel.GetLayout(0, -1, [])[1][2].map(({ value }) => value)
  const open = vi.fn()
  const quit = vi.fn()
  menu.set([
    { label: 'plant_north', submenu: [{ label: 'Open', click: open }] },
    { label: 'Off', enabled: false, click: open },
  ])
  const [plant, off] = read() as [Item, Item]
  expect(plant[1].label!.value).toBe('plant__north')
  const { value: item } = plant[2][0]!
  panel.Event(item[0], 'hovered', null, 0)
  panel.Event(off[0], 'clicked', null, 0)
  expect(open).not.toHaveBeenCalled()
  panel.Event(item[0], 'clicked', null, 0)
  expect(open).toHaveBeenCalledOnce()

  menu.set([
    { label: 'Quit', click: quit },
    { label: 'Quit', click: quit },
    { label: 'Quit', click: quit },
  ])
  panel.Event(item[0], 'clicked', null, 0)
  expect([open.mock.calls.length, quit.mock.calls.length]).toEqual([1, 0])
})
