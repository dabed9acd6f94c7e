// What this device remembers for the operator. A browser may refuse its storage, or have no room: then nothing is remembered.

export function readPreference(key: string, store: () => Storage = () => localStorage): string | null {
  try {
    return store().getItem(key)
  } catch {
    return null
  }
}

export function writePreference(key: string, value: string, store: () => Storage = () => localStorage): void {
  try {
    store().setItem(key, value)
  } catch {
    // See above.
  }
}
