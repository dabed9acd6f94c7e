import { isObject, messageOf } from '#libs/values'
import { readFileSync } from 'node:fs'
import { replaceFile } from '../../lib/replace-file'
import type { Logger } from '../../lib/types'
import type { ToolDefinition } from '../process/types'

const CACHE_VERSION = 1

export interface ToolCache {
  /** Answers whether the tools were written; the same ones as before aren't. */
  remember(tools: unknown): boolean
  recall(): ToolDefinition[] | null
}

/**
 * The tools as they were listed last. They are the same for every cluster, and a client that is refused its first list
 * never asks again.
 */
export function createToolCache({
  cachePath,
  appVersion,
  log,
}: {
  cachePath: string
  appVersion: string
  log: Logger
}): ToolCache {
  let held: ToolDefinition[] | null = null

  function load(): ToolDefinition[] | null {
    try {
      const stored: unknown = JSON.parse(readFileSync(cachePath, 'utf8'))
      if (!isObject(stored) || stored.version !== CACHE_VERSION || stored.appVersion !== appVersion) return null
      return Array.isArray(stored.tools) && stored.tools.length ? stored.tools : null
    } catch {
      return null
    }
  }

  return {
    recall: () => (held ??= load()),
    remember(tools) {
      if (!Array.isArray(tools) || !tools.length) return false
      held ??= load()
      if (JSON.stringify(held) === JSON.stringify(tools)) return false
      held = tools
      try {
        replaceFile(cachePath, JSON.stringify({ version: CACHE_VERSION, appVersion, tools }), 0o600)
        return true
      } catch (error) {
        log.warn('could not cache the agent tool surface:', messageOf(error))
        return false
      }
    },
  }
}
