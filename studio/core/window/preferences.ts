// Settings that this device remembers for the operator. If the browser refuses to store them, nothing is remembered.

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
    // Without storage nothing is remembered.
  }
}
