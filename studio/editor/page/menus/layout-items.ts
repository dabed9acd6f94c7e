import { BrushCleaning, Network } from '@lucide/vue'
import type { Foundation } from '../../ground/foundation'
import type { LayoutMode } from '../../tools/layout/records'
import type { MenuEntry } from './context-menu'

type MenuItemsOptions = Pick<Foundation, 'blocks' | 'hub' | 'selection'>

/** Menu entries that lay out the selected blocks, or the whole blueprint if there is no selection. */
export function layoutMenuItems({ blocks, hub, selection }: MenuItemsOptions): MenuEntry[] {
  const selected = [...selection.activeActions].filter((guid) => blocks.records.has(guid))
  const isMany = selected.length > 1
  const what = isMany ? 'selection' : 'blueprint'
  const request = (mode: LayoutMode) => () => hub.emit('bp:layout', { mode, scope: isMany ? selected : [] })
  const shifted = /mac/i.test(navigator.userAgent) ? '⇧L' : 'Shift+L'
  return [
    ...(isMany ? [{ header: `${selected.length} blocks selected` }] : []),
    { text: `Tidy ${what}`, icon: BrushCleaning, shortcut: 'L', fn: request('tidy') },
    { text: `Arrange ${what}`, icon: Network, shortcut: shifted, fn: request('arrange') },
  ]
}
