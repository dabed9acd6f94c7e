import type { ActionRecord, PinEnd } from './model/records'
import type { LayoutMode } from './tools/layout/records'
import type { MenuGroups } from './page/menus/context-menu'

declare module '#core/events/studio-events' {
  /** The events that the editor hears and sends. */
  interface StudioEvents {
    'bp:copy-link': []
    /** Opens the dialog, or closes it. */
    'bp:deactivate-modal': []
    'bp:explorer:close': []
    'bp:explorer:toggle': []
    'bp:historymodal': [block: ActionRecord]
    'bp:highlight-action': [guid?: string | null]
    'bp:layout': [request: { mode: LayoutMode; scope?: readonly string[] | 'selection'; frame?: string }]
    'bp:menu:close': []
    'bp:menu:toggle': []
    /** The cluster has answered. */
    'bp:restore:ended': [changed: readonly string[] | null]
    'bp:restore:started': []
    'bp:save:completed': [change: Record<string, unknown>]
    'bp:save:started': []
    'bp:search:open': []
    'bp:snapshots:toggle': []
    'bp:timeline:open': []
    'bp:traffic:toggle': []
    'bp:update-settings': []
    'bp:view:search_make_item_active': [guid: string]

    'action-menu-opened': []
    'bp-action-tooltip:open': [end: PinEnd]
    'bp-action-tooltip:close': []
    /** Asks which blocks cause this storage event. */
    'modals:blueprints:storage-event-triggers': [request: { action: ActionRecord }]
    /** Asks which storage events this block causes. */
    'modals:blueprints:documentaction-overview': [request: { action: ActionRecord }]
    'contextmenu:open': [event: MouseEvent, groups: MenuGroups, offsetX?: number, offsetY?: number]
  }
}
