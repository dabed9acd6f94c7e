import { vi } from 'vitest'

/** Names of the locks that pages hold. Whoever empties it has had them all crash. */
export const locked = new Set<string>()

const locks = {
  async request(name: string, ...rest: unknown[]): Promise<void> {
    const use = rest.at(-1) as (lock: object | null) => Promise<void>
    if (locked.has(name)) return use(null)
    locked.add(name)
    await use({})
    locked.delete(name)
  },
  query: async () => ({ held: [...locked].map((name) => ({ name })) }),
}

/** The browser of the tests has none. */
export function stubLocks(): void {
  locked.clear()
  vi.spyOn(navigator, 'locks', 'get').mockReturnValue(locks as never)
}
