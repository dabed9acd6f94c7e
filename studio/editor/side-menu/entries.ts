import { AppWindow } from '@lucide/vue'
import type { Component } from 'vue'
import type { Foundation } from '../foundation'

export interface MenuEntry {
  /** What can't be taken back stands in the danger zone. */
  readonly section: 'actions' | 'danger'
  readonly text: string
  readonly icon: Component
  shown(editor: Pick<Foundation, 'state' | 'isReadOnly'>): unknown
  run(editor: Pick<Foundation, 'hub'>): void
}

/** The address of a page that shows what runs in production, in place of the drafts. */
export function productionAddress(page: string): string {
  const address = new URL(page)
  address.searchParams.set('production', 'true')
  return address.href
}

function viewProductionBP(): void {
  const features = `width=${innerWidth},height=${innerHeight},resizable,scrollbars,status`
  window.open(productionAddress(location.href), 'Blueprint Production', features)
}

/** What the menu leads to, in this order. */
export const ENTRIES: readonly MenuEntry[] = [
  {
    section: 'actions',
    text: 'View Production',
    icon: AppWindow,
    shown: ({ state, isReadOnly }) => !isReadOnly.value && state.blueprint?.last_deploy,
    run: viewProductionBP,
  },
]
