import { Auth } from '#core/session/auth'
import { Activity, AppWindow, Camera, History, SquareTerminal, Trash2 } from '@lucide/vue'
import type { Component } from 'vue'
import { openConsoleWindow } from '../../edits/history/console-feed'
import type { Foundation } from '../../ground/foundation'

export interface MenuEntry {
  /** Entries that can't be undone stand in the section "danger". */
  readonly section: 'actions' | 'danger'
  readonly text: string
  readonly icon: Component
  shown(editor: Pick<Foundation, 'state' | 'isReadOnly'>): unknown
  run(editor: Pick<Foundation, 'hub' | 'state'>): void
}

/** The address of the same page with the saved blocks that run in production, without drafts. */
export function productionAddress(page: string): string {
  const address = new URL(page)
  address.searchParams.set('production', 'true')
  return address.href
}

function viewProductionBP(): void {
  const features = `width=${innerWidth},height=${innerHeight},resizable,scrollbars,status`
  window.open(productionAddress(location.href), 'Blueprint Production', features)
}

/** Opens something in place of the menu. */
const opens =
  (event: 'bp:timeline:open' | 'bp:snapshots:toggle' | 'bp:traffic:toggle') =>
  ({ hub }: Pick<Foundation, 'hub'>) => {
    hub.emit('bp:menu:close')
    hub.emit(event)
  }

/** The entries of the menu, in this order. */
export const ENTRIES: readonly MenuEntry[] = [
  {
    section: 'actions',
    text: 'View Console',
    icon: SquareTerminal,
    shown: ({ state }) => state.blueprint,
    run: ({ state }) => void openConsoleWindow(state.blueprint!._meta.guid),
  },
  {
    section: 'actions',
    text: 'View Production',
    icon: AppWindow,
    shown: ({ state, isReadOnly }) => !isReadOnly.value && state.blueprint?.last_deploy,
    run: viewProductionBP,
  },
  {
    section: 'actions',
    text: 'Timeline',
    icon: History,
    shown: ({ isReadOnly }) => !isReadOnly.value,
    run: opens('bp:timeline:open'),
  },
  {
    section: 'actions',
    text: 'Snapshots',
    icon: Camera,
    shown: () => true,
    run: opens('bp:snapshots:toggle'),
  },
  {
    section: 'actions',
    text: 'Traffic',
    icon: Activity,
    shown: ({ isReadOnly }) => !isReadOnly.value,
    run: opens('bp:traffic:toggle'),
  },
  {
    section: 'danger',
    text: 'Remove Blueprint',
    icon: Trash2,
    shown: ({ isReadOnly }) => !isReadOnly.value && Auth.hasAccessTo('setting_remove_blueprints'),
    run: ({ state }) => void (state.removeModalActive = true),
  },
]
