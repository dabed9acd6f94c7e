// Settings that this device remembers for the operator. If the browser refuses to store them, nothing is remembered.

export function readPreference(key: string, store: () => Storage = () => localStorage): string | null {
  try {
    return store().getItem(key)
  } catch {
    return null
  }
}

/** Null: nothing is remembered any more. */
export function writePreference(key: string, value: string | null, store: () => Storage = () => localStorage): void {
  try {
    if (value === null) store().removeItem(key)
    else store().setItem(key, value)
  } catch {
    // Without storage nothing is remembered.
  }
}
