import { isObject } from '#libs/values'
import type { Rect } from '#runtime/types'
import type { JsonFile } from '../../lib/json-file'
import { carriesToken } from '../../lib/token-address'

/** How much of a window's top-left corner must be on a screen, so that the operator can take hold of it. */
const MIN_VISIBLE = 80

export interface WindowStateRecord {
  bounds: Rect | null
  route: string | null
}

/** Where each cluster's window was and which route it showed, by the cluster's lower-case host. */
export interface WindowState {
  get(host: string): WindowStateRecord | null
  save(host: string, record: WindowStateRecord): void
}

type Records = Record<string, unknown>
export const isWindowStates = (value: unknown): value is Records => isObject(value)

export function createWindowState({
  file,
  now = Date.now,
}: {
  file: Pick<JsonFile<Records>, 'read' | 'write'>
  now?: () => number
}): WindowState {
  return {
    get(host) {
      const records = file.read() ?? {}
      const record = Object.hasOwn(records, host) ? records[host] : null
      if (!isObject(record)) return null
      const { bounds, route } = record
      return {
        bounds: isRect(bounds) ? bounds : null,
        // The file can be edited by hand, and the route becomes part of an address.
        route: typeof route === 'string' && route.startsWith('/') && !carriesToken(route) ? route : null,
      }
    },
    save(host, { bounds, route }) {
      if (typeof host !== 'string' || host === '') return
      file.write({ ...file.read(), [host]: { bounds, route, savedAt: now() } })
    },
  }
}

const isRect = (value: unknown): value is Rect =>
  isObject(value) && [value.x, value.y, value.width, value.height].every(Number.isFinite)

/** The bounds to open with: the saved place only if it can be reached on the screens of today. */
export function clampToDisplays(
  saved: Rect | null,
  workAreas: readonly Rect[],
  defaults: Partial<Rect>,
): Partial<Rect> {
  const area =
    saved &&
    workAreas.find(
      ({ x, y, width, height }) =>
        saved.x >= x && saved.y >= y && saved.x + MIN_VISIBLE <= x + width && saved.y + MIN_VISIBLE <= y + height,
    )
  if (!area) return defaults
  return { ...saved, width: Math.min(saved.width, area.width), height: Math.min(saved.height, area.height) }
}
