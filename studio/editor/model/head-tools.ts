import type { IconName, SettingContext, Tap } from './setting-lines'
import { isClosed, filledEntries } from './setting-rows/line-texts'
import { isComponent, isEventAction, isOverlay, isPageAction } from './setting-rows/type-groups'

/** An icon in the top right corner of a block. */
export interface HeadTool {
  readonly icon: IconName
  readonly label: string
  readonly tap: Extract<Tap, { popup: string }>
}

const tool = (icon: IconName, label: string, popup: string): HeadTool => ({
  icon,
  label,
  tap: { popup, toggles: true },
})

const hasOutlet = ({ block, definition }: SettingContext) =>
  definition.requires_outlet || definition.set_outlet === true || isComponent(block) || isOverlay(block)

/** The icons of a block, from left to right. */
export function headTools(context: SettingContext): HeadTool[] {
  const { block } = context
  const hasScopes = isPageAction(block) || block.type.startsWith('on_startup_register_uri')
  return [
    ...(hasScopes ? [tool(isClosed(filledEntries(block.scopes)) ? 'lock' : 'unlock', 'Scopes', 'scopes')] : []),
    ...(isEventAction(block)
      ? [tool('play', 'Run settings', 'simulationsettings')]
      : hasOutlet(context)
        ? [tool('plug', 'Outlet', 'uicomponentsOutlet')]
        : []),
    tool('menu', 'Menu', 'actionMenu'),
  ]
}
