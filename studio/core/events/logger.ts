const CAPACITY = 500
const COLORS = { debug: '#268BD2', info: '#859900', warn: '#B58900', error: '#DC322F' }

/** The arguments of a console call: a header with two "%c", their styles, and what was logged. */
type Entry = [header: string, style: string, style: string, ...parts: unknown[]]
const ring: Entry[] = []

/** Keeps the page's last lines in memory. Nothing is printed until somebody asks. */
export class Logger {
  constructor(private readonly module: string) {}

  debug(...parts: unknown[]): void {
    this.#keep('debug', parts)
  }
  info(...parts: unknown[]): void {
    this.#keep('info', parts)
  }
  warn(...parts: unknown[]): void {
    this.#keep('warn', parts)
  }
  error(...parts: unknown[]): void {
    this.#keep('error', parts)
  }

  #keep(level: keyof typeof COLORS, parts: unknown[]): void {
    const header = `%c[${new Date().toTimeString().slice(0, 8)}] [${this.module}] - %c${level}:`
    ring.push([header, 'font-weight: bold;', `color: ${COLORS[level]};`, ...parts.flat()])
    if (ring.length > CAPACITY) ring.shift()
  }

  static recent(): void {
    for (const entry of ring) console.log(...entry)
  }

  static stringified(): string[] {
    return ring.map(([header, , , ...parts]) => [header.replaceAll('%c', ''), ...parts.map(loggedText)].join(' '))
  }
}

// For the browser's console: `Logger.recent()` prints what the page has logged.
Object.assign(globalThis, { Logger })

function loggedText(part: unknown): string {
  if (part === null || part === undefined) return ''
  if (typeof part !== 'object' || part instanceof Error) return String(part)
  try {
    return JSON.stringify(part)
  } catch {
    return String(part)
  }
}
