import type { MenuActionName } from '#libs/records'

/** What the application menu's entries send to the pages. */
const EVENTS: Partial<Record<MenuActionName, [event: string, ...payload: unknown[]]>> = {
  find: ['bp:search:open'],
  fit: ['blueprint:fit', {}],
  'copy-link': ['bp:copy-link'],
  tidy: ['bp:layout', { mode: 'tidy', scope: 'selection' }],
  arrange: ['bp:layout', { mode: 'arrange', scope: 'selection' }],
  'whats-new': ['whatsnew:open'],
}

export interface MenuTargets {
  emit(event: string, ...payload: unknown[]): void
  signedIn(): boolean
  askSignOut(): void
}

export function runMenuAction(pushed: unknown, { emit, signedIn, askSignOut }: MenuTargets): void {
  const action = (pushed as { action?: MenuActionName } | null)?.action
  const event = action && Object.hasOwn(EVENTS, action) ? EVENTS[action] : undefined
  if (event) emit(...event)
  else if (action === 'settings' && signedIn()) emit('user-settings:open')
  else if (action === 'sign-out' && signedIn()) askSignOut()
}
