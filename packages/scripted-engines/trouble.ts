import { setTimeout as wait } from 'node:timers/promises'

// What every stand-in does on order, beside what its engine does: it makes trouble with what it writes, and with its end.

export type Does = (what: string) => unknown

const MEGABYTE = 1024 * 1024
let isDripping = false

/** A line of the program's. */
export function write(line: object): void {
  const bytes = Buffer.from(`${JSON.stringify(line)}\n`)
  if (!isDripping) process.stdout.write(bytes)
  else for (const byte of bytes) process.stdout.write(Buffer.of(byte))
}

/** `say` writes a piece of the model's text. */
export const troubleWith = (say: (text: string) => unknown): Record<string, Does> => ({
  wait: (ms) => wait(Number(ms)),
  /** From here on it writes single bytes. */
  drip: () => void (isDripping = true),
  /** Text between the lines. */
  noise: (text) => process.stdout.write(`${text}\n\n`),
  /** One line of so many megabytes. */
  long: (megabytes) => write({ type: 'user', message: { content: 'x'.repeat(Number(megabytes) * MEGABYTE) } }),
  /** So many megabytes in lines of 100 KB. */
  async flood(megabytes) {
    for (let left = Number(megabytes) * 10; left > 0; left--) {
      say('x'.repeat(MEGABYTE / 10))
      if (left % 10 === 0) await wait(0)
    }
  },
  async endless() {
    for (;;) {
      process.stdout.write('x'.repeat(MEGABYTE))
      await wait(0)
    }
  },
  die: (code) => process.exit(Number(code)),
  /** It doesn't heed the request to end. */
  deaf: () => process.on('SIGTERM', () => {}),
})
