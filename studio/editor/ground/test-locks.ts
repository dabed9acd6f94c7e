import { vi } from 'vitest'

/** Names of the locks that pages hold. Emptying it makes all pages look crashed. */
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

/** Replaces the browser's locks, which the test browser lacks. */
export function stubLocks(): void {
  locked.clear()
  vi.spyOn(navigator, 'locks', 'get').mockReturnValue(locks as never)
}
