import type { Dock } from './dock'

/** Begins a new conversation. What is half written belongs to the one that is left. */
export function startNew({ composer, conversations }: Pick<Dock, 'composer' | 'conversations'>): void {
  composer.clear()
  conversations.startNew()
}
