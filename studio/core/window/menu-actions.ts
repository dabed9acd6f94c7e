import type { MenuActionName } from '#libs/records'
import type { Eventhub } from '../events/eventhub'

export interface MenuTargets {
  emit: Eventhub['emit']
  signedIn(): boolean
  askSignOut(): void
}

/** What a page does when an entry of the application menu is chosen. */
const ACTIONS: Readonly<Record<MenuActionName, (targets: MenuTargets) => void>> = {
  find: ({ emit }) => emit('bp:search:open'),
  fit: ({ emit }) => emit('blueprint:fit', {}),
  'copy-link': ({ emit }) => emit('bp:copy-link'),
  tidy: ({ emit }) => emit('bp:layout', { mode: 'tidy', scope: 'selection' }),
  arrange: ({ emit }) => emit('bp:layout', { mode: 'arrange', scope: 'selection' }),
  'whats-new': ({ emit }) => emit('whatsnew:open'),
  settings: ({ emit, signedIn }) => signedIn() && emit('user-settings:open'),
  'sign-out': ({ signedIn, askSignOut }) => signedIn() && askSignOut(),
}

export function runMenuAction(pushed: unknown, targets: MenuTargets): void {
  const action = (pushed as { action?: MenuActionName } | null)?.action
  if (action && Object.hasOwn(ACTIONS, action)) ACTIONS[action](targets)
}
