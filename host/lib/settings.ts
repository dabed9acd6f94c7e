import { isObject } from '#libs/values'
import { createJsonFile } from './json-file'
import type { Logger } from './types'

const STORE_VERSION = 1

interface SettingsDocument {
  version: number
  values: Record<string, unknown>
}

/** The installation's own choices; they belong to no cluster and no window, and none of them is a secret. */
export interface Settings {
  /** Read afresh at every call, so the value belongs to the caller alone. */
  get(key: string, fallback?: unknown): unknown
  /** False: it could not be written. */
  set(key: string, value: unknown): boolean
}

export const isSettings = (value: unknown): value is SettingsDocument => isObject(value) && isObject(value.values)

export function createSettings({ path, log }: { path: string; log: Logger }): Settings {
  const file = createJsonFile({
    path,
    what: 'settings',
    log,
    isValid: isSettings,
    notJson: 'are not valid JSON',
    badShape: 'have an unexpected shape',
  })
  const read = (): SettingsDocument => file.read() ?? { version: STORE_VERSION, values: {} }

  return {
    get(key, fallback = null) {
      const { values } = read()
      return Object.hasOwn(values, key) ? values[key] : fallback
    },
    set(key, value) {
      const document = read()
      return file.write({ ...document, values: { ...document.values, [key]: value } })
    },
  }
}
