/** A `Storage` in memory, which lasts as long as the page. */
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

const replace = (page: Window, name: 'localStorage' | 'sessionStorage') =>
  Object.defineProperty(page, name, { value: Object.create(inMemory) })

/** Replaces a storage that the browser refuses by one in memory: merely reading the property would throw. */
export function ensureStorage(page: Window = window): void {
  for (const name of ['localStorage', 'sessionStorage'] as const)
    try {
      void page[name].length
    } catch {
      replace(page, name)
    }
}

/**
 * Gives a page in a frame a session of its own. It would share that of the window around it, and take away the sign-in
 * that the window's next page needs.
 */
export const keepSessionApart = (page: Window = window): void => void replace(page, 'sessionStorage')
