/** What a `Storage` does, for as long as the window is there. */
const inMemory = {
  get length() {
    return Object.keys(this).length
  },
  key(index: number) {
    return Object.keys(this)[index] ?? null
  },
  getItem(this: Record<string, string>, name: string) {
    return Object.hasOwn(this, name) ? this[name] : null
  },
  setItem(this: Record<string, string>, name: string, value: unknown) {
    this[name] = String(value)
  },
  removeItem(this: Record<string, string>, name: string) {
    delete this[name]
  },
  clear(this: Record<string, string>) {
    for (const name of Object.keys(this)) delete this[name]
  },
}

/** A browser that stores nothing fails at the mere question. There the page remembers until it is loaded again. */
export function ensureStorage(page: Window = window): void {
  for (const name of ['localStorage', 'sessionStorage'] as const)
    try {
      void page[name].length
    } catch {
      Object.defineProperty(page, name, { value: Object.create(inMemory) })
    }
}
