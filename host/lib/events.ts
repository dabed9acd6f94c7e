import type { createEvents } from '#libs/events'
import type { NotificationEvent } from '#libs/records'
import type { Page, Win } from '#runtime/types'

/**
 * What the parts of the host tell those that are built after them, or that they don't know: each name with its payload.
 * Whoever needs an answer is handed the part itself.
 */
export interface HostEvents {
  /** Nothing is loaded in it yet. */
  'window-built': Win
  /** A window opened, closed, or came to a cluster. */
  'windows-changed': void
  /** The operator kept a window open that was to close. */
  'window-stayed': void
  /** The studio that stands in the page goes to the route, without a load. Unasked: the operator didn't choose to. */
  'route-wanted': { page: Page; route: string; isUnasked?: boolean }
  /** A "kelm" link was pressed or shared. */
  link: string
  /** Which clusters are saved, or their names and colours. */
  'clusters-changed': void
  /** A copy of a blueprint was stored, and may be one of the recent ones. */
  'blueprint-kept': void
  /** Something else that the menu, the tray or the system's lists show. */
  'surfaces-outdated': void
  /** For the operator, also while the studio is in the background. */
  notice: NotificationEvent
}

export type HostEventHub = ReturnType<typeof createEvents<HostEvents>>
