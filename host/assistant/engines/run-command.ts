import { execFile } from 'node:child_process'
import type { Exec } from './locator'

const MOST_BYTES = 1024 * 1024
const END_WITHIN_MS = 15_000

/** Runs a program to its end, or ends one that takes too long or says too much. */
export const runCommand: Exec = (file, args, { env, withinMs = END_WITHIN_MS }) =>
  new Promise((resolve) => {
    const limits = { timeout: withinMs, maxBuffer: MOST_BYTES, killSignal: 'SIGKILL' } as const
    execFile(file, args, { env, windowsHide: true, ...limits }, (error, stdout, stderr) => {
      const code = error && (typeof error.code === 'number' ? error.code : 1)
      resolve({ code: code ?? 0, stdout, stderr })
    })
  })
