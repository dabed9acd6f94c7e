import type { MenuActionName } from '#libs/records'
import type { Eventhub } from '../events/eventhub'

/** The event that each entry of the application menu sends to the pages. */
const EVENTS: Partial<Record<MenuActionName, (emit: Eventhub['emit']) => void>> = {
  find: (emit) => emit('bp:search:open'),
  fit: (emit) => emit('blueprint:fit', {}),
  'copy-link': (emit) => emit('bp:copy-link'),
  tidy: (emit) => emit('bp:layout', { mode: 'tidy', scope: 'selection' }),
  arrange: (emit) => emit('bp:layout', { mode: 'arrange', scope: 'selection' }),
  'whats-new': (emit) => emit('whatsnew:open'),
}

export interface MenuTargets {
  emit: Eventhub['emit']
  signedIn(): boolean
  askSignOut(): void
}

export function runMenuAction(pushed: unknown, { emit, signedIn, askSignOut }: MenuTargets): void {
  const action = (pushed as { action?: MenuActionName } | null)?.action
  const tell = action && Object.hasOwn(EVENTS, action) ? EVENTS[action] : undefined
  if (tell) tell(emit)
  else if (action === 'settings' && signedIn()) emit('user-settings:open')
  else if (action === 'sign-out' && signedIn()) askSignOut()
}
