import type { Eventhub } from '#core/events/eventhub'
import { shallowRef, type Component } from 'vue'
import type { Lifetime } from '#core/events/lifetime'

export interface MenuItem {
  readonly text?: string
  /** Replaces the text. */
  readonly translate?: string
  /** An icon, or the class name of one. */
  readonly icon?: string | Component
  readonly fn?: (...args: never[]) => unknown
  /** Arguments that `fn` gets before the click event. */
  readonly args?: readonly unknown[]
  readonly value?: string
  readonly shortcut?: string
}

export type MenuEntry = MenuItem | { readonly header: string }
export type MenuGroups = readonly (readonly MenuEntry[])[]

export interface OpenMenu {
  readonly groups: MenuGroups
  /** The menu's place in the window. */
  readonly x: number
  readonly y: number
}

/** Shows a menu at the pointer when somebody emits "contextmenu:open". */
export function createContextMenu(hub: Pick<Eventhub, 'on' | 'off'>, lifetime: Lifetime) {
  const contextMenu = shallowRef<OpenMenu | null>(null)

  function setStore({ clientX, clientY, ctrlKey }: MouseEvent, groups: MenuGroups, offsetX = 0, offsetY = 0): void {
    // With Ctrl the browser shows its own menu.
    if (!ctrlKey) contextMenu.value = { groups, x: clientX + offsetX, y: clientY + offsetY }
  }
  lifetime.follow(hub, 'contextmenu:open', setStore)

  return { contextMenu }
}

const MARGIN = 8

/** The place of a menu on one axis: after the point, or before it if the window ends too soon. */
export const menuPlace = (point: number, size: number, end: number): number =>
  point + size + MARGIN > end ? Math.max(MARGIN, point - size) : point
