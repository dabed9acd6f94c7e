import type { RequestName } from '#libs/bridge'
import type { Sender } from '#runtime/types'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import type { HostBridge, Logger } from './types'

export function temporaryFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'kelm-test-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  return folder
}

/** A logger that keeps its lines, as "warn: text". */
export function recordingLog(): Logger & { lines: string[] } {
  const lines: string[] = []
  const keep =
    (level: string) =>
    (...parts: unknown[]): void =>
      void lines.push(`${level}: ${parts.map(String).join(' ')}`)
  return { lines, info: keep('info'), warn: keep('warn'), error: keep('error') }
}

/** The bridge behind its gates: what a page that passed them can send, well-formed or not. */
export function openBridge() {
  const answers = new Map<string, (from: Sender, ...args: never[]) => unknown>()
  const from = { page: {} } as Sender
  const bridge: HostBridge = {
    handle: (name, answer) => void answers.set(name, answer as never),
    identifyBy: (test) => void (bridge.isOfSavedUser = test),
    isOfSavedUser: () => true,
    askCanvas: async () => null,
    push: () => true,
  }
  return {
    bridge,
    ask: async (name: RequestName, ...args: unknown[]): Promise<unknown> =>
      answers.get(name)!(from, ...(args as never[])),
  }
}
