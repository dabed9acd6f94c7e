import type { createEvents } from '#libs/events'
import type { NotificationEvent } from '#libs/records'
import type { Page, Win } from '#runtime/types'

/**
 * The events of the host, each with its payload. By them a part tells those that are built after it, or that it doesn't
 * know. A part that needs an answer from another is handed that one.
 */
export interface HostEvents {
  /** A window was built. Nothing is loaded in it yet. */
  'window-built': Win
  /** A window opened, closed, or came to a cluster. */
  'windows-changed': void
  /** The operator kept a window open that was to close. */
  'window-stayed': void
  /** A window leaves for the sign-in page of the cluster. */
  'sign-in-begun': string
  /** The operator gave that up. */
  'sign-in-left': string
  /** The studio in the page has to go to the route, without a load. Unasked: the operator didn't choose to. */
  'route-wanted': { page: Page; route: string; isUnasked?: boolean }
  /** A page of the Assistant's window came to the front, or lies behind another one. */
  'assistant-shown': { page: Page; isShown: boolean }
  /** A "kelm" link was pressed or shared. */
  link: string
  /** The list of saved clusters changed, or their names and colours. */
  'clusters-changed': void
  /** A copy of a blueprint was stored, and may be one of the recent ones. */
  'blueprint-kept': void
  /** Something else changed that the menu, the tray or the system's lists show. */
  'surfaces-outdated': void
  /** Something to tell the operator, also while the studio is in the background. */
  notice: NotificationEvent
}

export type HostEventHub = ReturnType<typeof createEvents<HostEvents>>
