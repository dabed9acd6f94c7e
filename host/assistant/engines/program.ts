import { spawn } from 'node:child_process'
import type { ChildProcess } from 'node:child_process'
import { setImmediate as othersTurn, setTimeout as wait } from 'node:timers/promises'
import type { Environment, Spawn } from './contract'

/** A line can hold a whole file, but not any amount. */
const MAX_LINE_BYTES = 32 * 1024 * 1024
const FORCE_AFTER_MS = 3000
/** What the program started may hold its output open. */
const LAST_WORDS_MS = 1000
const LINE_FEED = 10
const TOO_MANY_FILES = 'Too many files are open to start a program.'

export const spawnProgram: Spawn = (file, args, { cwd, env }) => {
  const child = spawn(file, args, { cwd, env, windowsHide: true })
  if (child.stdin) return child
  // No pipe could be made, and an error follows.
  child.on('error', () => {})
  throw new Error(TOO_MANY_FILES)
}

/** Answers the lines that a chunk completes. Only new bytes are searched, however long a line grows. */
export function createLineReader(most = MAX_LINE_BYTES): (chunk: Buffer) => string[] {
  let begun: Buffer[] = []
  let length = 0
  return (chunk) => {
    const first = chunk.indexOf(LINE_FEED)
    length += first < 0 ? chunk.length : first
    if (length > most) throw new Error(`The program wrote a line of more than ${most} bytes.`)
    if (first < 0) {
      begun.push(chunk)
      return []
    }
    const last = chunk.lastIndexOf(LINE_FEED)
    const lines = Buffer.concat([...begun, chunk.subarray(0, last)])
      .toString()
      .split('\n')
    begun = [chunk.subarray(last + 1)]
    length = begun[0]!.length
    return lines
  }
}

export interface ProgramListener {
  /** At least one. */
  lines(lines: string[]): void
  stderr(bytes: number): void
  error(error: unknown): void
  /** Once, after all that the program has written. */
  exit(code: number | null): void
}

export interface Program {
  /** False, and an error: it takes no more. */
  write(line: string): boolean
  /** By force, when it doesn't heed the request. */
  end(): void
}

/** A program that is talked with by lines. Fails when it can't be started. */
export function startProgram(
  spawn: Spawn,
  file: string,
  args: readonly string[],
  options: { cwd: string; env: Environment },
  on: ProgramListener,
): Program {
  const child = spawn(file, args, options)
  endWithHost(child)
  let force: NodeJS.Timeout | undefined
  let isOver = false

  async function hear(): Promise<void> {
    const read = createLineReader()
    try {
      for await (const chunk of child.stdout) {
        const lines = read(chunk as Buffer)
        if (isOver) return
        if (lines.length > 0) on.lines(lines)
        await othersTurn()
      }
    } catch (error) {
      if (isOver) return
      // What wasn't read may have been the one line that mattered.
      on.error(error)
      child.kill('SIGKILL')
    }
  }
  const heard = hear()

  async function leave(code: number | null): Promise<void> {
    clearTimeout(force)
    await Promise.race([heard, wait(LAST_WORDS_MS, undefined, { ref: false })])
    isOver = true
    child.stdout.destroy()
    on.exit(code)
  }
  child.once('exit', (code) => void leave(code))
  child.on('error', (error) => {
    on.error(error)
    // A program that could not be started has no exit.
    if (child.pid === undefined) void leave(null)
  })
  child.stderr.on('data', (chunk: Buffer) => on.stderr(chunk.length))
  // A write to a program that is gone fails later, and would take the host with it.
  child.stdin.on('error', on.error)

  return {
    write(line) {
      if (child.stdin.writable) {
        child.stdin.write(`${line}\n`)
        return true
      }
      on.error(new Error('The program takes no more messages.'))
      return false
    },
    end() {
      child.kill()
      force ??= setTimeout(() => child.kill('SIGKILL'), FORCE_AFTER_MS).unref()
    },
  }
}

/**
 * Ends the program when the host is gone, however that went: it would work on at the operator's cost. A shell waits on a
 * pipe from the host for a word that the program has ended by itself. On Windows the system does this.
 */
export function endWithHost(child: ChildProcess): void {
  if (process.platform === 'win32' || child.pid === undefined) return
  const guard = spawn('/bin/sh', ['-c', `read -r ended || kill -KILL ${child.pid}`], {
    cwd: '/',
    env: {},
    // Out of reach of what ends the host and all beside it.
    detached: true,
    stdio: ['pipe', 'ignore', 'ignore'],
  })
  guard.on('error', () => {})
  if (!guard.stdin) {
    child.kill('SIGKILL')
    throw new Error(TOO_MANY_FILES)
  }
  guard.stdin.on('error', () => {})
  child.once('exit', () => guard.stdin.end('ended\n'))
}
