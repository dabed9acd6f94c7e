import { vi } from 'vitest'

// Waits as long for a sign as `expect.poll` does, which has its time from the configuration.
const { waitFor } = vi
vi.waitFor = (look, options) => waitFor(look, typeof options === 'number' ? options : { timeout: 15_000, ...options })
