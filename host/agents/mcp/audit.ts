import { isObject, messageOf } from '#libs/values'
import { appendFileSync, chmodSync, renameSync, statSync } from 'node:fs'
import type { Logger } from '../../lib/types'

const MAX_BYTES = 2 * 1024 * 1024
const MAX_KEYS = 25
const MAX_ERROR = 500
/** Clients choose the names of tools and arguments, so long ones are cut. */
const MAX_NAME = 200

export interface AuditEntry {
  cluster: string
  tool: string
  ok: boolean
  /** How long the call took. */
  ms: number
  args: unknown
  error?: string
}

export interface Audit {
  /** Never fails: what can't be written down must not fail the call. */
  record(entry: AuditEntry): void
  path(): string
}

/** The names of a call's arguments tell what was done. Their values are the operator's own, and aren't recorded. */
export const argumentKeys = (args: unknown): string[] =>
  isObject(args)
    ? Object.keys(args)
        .toSorted()
        .slice(0, MAX_KEYS)
        .map((name) => name.slice(0, MAX_NAME))
    : []

/** The log of what agents of other programs did, a line of JSON for each call. Older lines move to a second file. */
export function createAudit({
  auditPath,
  log,
  now = Date.now,
  maxBytes = MAX_BYTES,
}: {
  auditPath: string
  log: Logger
  now?: () => number
  maxBytes?: number
}): Audit {
  let isRestricted = false

  function makeRoom(): void {
    const size = statSync(auditPath, { throwIfNoEntry: false })?.size ?? 0
    if (size < maxBytes) return
    try {
      renameSync(auditPath, `${auditPath}.1`)
      isRestricted = false
      log.info('external agent audit log rotated at', size, 'bytes')
    } catch (error) {
      log.warn('could not rotate the external agent audit log:', messageOf(error))
    }
  }

  function restrict(): void {
    if (isRestricted) return
    isRestricted = true
    try {
      chmodSync(auditPath, 0o600)
    } catch (error) {
      log.warn('could not restrict permissions on the external agent audit log:', messageOf(error))
    }
  }

  return {
    path: () => auditPath,
    record({ cluster, tool, ok, ms, args, error }) {
      const line = {
        at: new Date(now()).toISOString(),
        cluster,
        tool: tool.slice(0, MAX_NAME),
        ok,
        ms,
        args: argumentKeys(args),
        ...(error && { error: error.slice(0, MAX_ERROR) }),
      }
      try {
        makeRoom()
        appendFileSync(auditPath, `${JSON.stringify(line)}\n`, { mode: 0o600 })
        restrict()
      } catch (failure) {
        log.warn('could not write to the external agent audit log:', messageOf(failure))
      }
    },
  }
}
