import { expect, test, vi } from 'vitest'
import { createBusMenu } from './bus-menu'
import type { Variant } from './bus-wire'

type Item = [id: number, properties: Record<string, Variant>, children: Variant<Item>[]]

test('a panel draws the menu and tells what was clicked; a click on an older menu hits nothing', () => {
  const menu = createBusMenu(() => {})
  const { GetLayout, Event } = menu.service.methods
  const press = (id: number, event: string) => Event[1](id, event)
  const read = () => (GetLayout[1](0)[1] as Item)[2].map(({ value }) => value)
  const open = vi.fn()
  const quit = vi.fn()
  menu.set([
    { label: 'plant_north', submenu: [{ label: 'Open', click: open }] },
    { label: 'Off', enabled: false, click: open },
  ])
  const [plant, off] = read() as [Item, Item]
  expect(plant[1].label!.value).toBe('plant__north')
  const { value: item } = plant[2][0]!
  press(item[0], 'hovered')
  press(off[0], 'clicked')
  expect(open).not.toHaveBeenCalled()
  press(item[0], 'clicked')
  expect(open).toHaveBeenCalledOnce()

  menu.set([
    { label: 'Quit', click: quit },
    { label: 'Quit', click: quit },
    { label: 'Quit', click: quit },
  ])
  press(item[0], 'clicked')
  expect([open.mock.calls.length, quit.mock.calls.length]).toEqual([1, 0])
})
