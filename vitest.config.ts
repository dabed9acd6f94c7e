import vue from '@vitejs/plugin-vue'
import { defineConfig } from 'vitest/config'

// These have a cluster at localhost itself, where only one at a time can listen.
const AT_LOCALHOST = 'tests/{account-grants,assistant-window,hostile-pages,sign-in}.test.ts'

// Unit tests stand beside their module; the end-to-end tests need the built product, and run after them.
export default defineConfig({
  plugins: [vue()],
  test: {
    setupFiles: ['tests/support/same-cases.ts', 'tests/support/patience.ts'],
    // A sign that is waited for may take its time on a busy machine.
    expect: { poll: { timeout: 15_000 } },
    projects: [
      {
        extends: true,
        test: {
          name: 'unit',
          include: ['{libs,runtime,host,studio,packages}/**/*.test.ts'],
          restoreMocks: true,
          testTimeout: 20_000,
          hookTimeout: 30_000,
        },
      },
      {
        extends: true,
        test: {
          name: 'e2e',
          include: ['tests/*.test.ts'],
          exclude: [AT_LOCALHOST],
          // Each file has a browser, a cluster and often the host beside it.
          maxWorkers: '50%',
          sequence: { groupOrder: 1 },
          testTimeout: 60_000,
          hookTimeout: 60_000,
        },
      },
      {
        extends: true,
        test: {
          name: 'e2e-localhost',
          include: [AT_LOCALHOST],
          fileParallelism: false,
          sequence: { groupOrder: 2 },
          testTimeout: 60_000,
          hookTimeout: 60_000,
        },
      },
      // npm run bench: figures to read, never a reason to fail.
      {
        extends: true,
        test: {
          name: 'bench',
          include: ['tests/bench/*.ts'],
          fileParallelism: false,
          testTimeout: 600_000,
          hookTimeout: 60_000,
          disableConsoleIntercept: true,
        },
      },
      // npm run soak: random work, for as long as it is told.
      {
        extends: true,
        test: {
          name: 'soak',
          include: ['tests/soak/{three,simulated}-windows.ts'],
          testTimeout: 0,
          hookTimeout: 60_000,
          disableConsoleIntercept: true,
        },
      },
    ],
  },
})
