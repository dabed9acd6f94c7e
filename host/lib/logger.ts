import type { Logger } from './types'

export type Level = 'info' | 'warn' | 'error'
export type Sink = (scope: string, level: Level, text: string) => void

interface Stream {
  write(text: string): unknown
}

let appSink: Sink | null = null

/** Every line of every logger without a sink of its own also goes to this one; the answer detaches it again. */
export function attachSink(sink: Sink | null): () => void {
  const attached = typeof sink === 'function' ? sink : null
  appSink = attached
  return () => {
    if (appSink === attached) appSink = null
  }
}

export function createLogger(scope: string, options: { out?: Stream; err?: Stream; sink?: Sink } = {}): Logger {
  const { out = process.stdout, err = process.stderr, sink } = options

  const write = (level: Level, parts: unknown[]): void => {
    const text = parts.map(String).join(' ')
    const stream = level === 'info' ? out : err
    stream.write(`[${scope}:${level}] ${text}\n`)
    try {
      // Looked up for every line: most loggers are older than the sink.
      const target = sink ?? appSink
      target?.(scope, level, text)
    } catch {
      // The line is on its stream; a broken sink costs its caller nothing.
    }
  }

  return {
    info: (...parts) => write('info', parts),
    warn: (...parts) => write('warn', parts),
    error: (...parts) => write('error', parts),
  }
}
