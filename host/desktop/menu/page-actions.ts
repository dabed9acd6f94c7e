import type { MenuActionName } from '#libs/records'
import type { Win, Windows } from '#runtime/types'
import type { HostBridge } from '../../lib/types'
import type { AssistantWindow } from '../windows/assistant-window'
import type { WindowManager } from '../windows/window-manager'

const ABOUT_CLUSTER: ReadonlySet<MenuActionName> = new Set(['settings', 'sign-out', 'whats-new'])

/** Has the page in front carry out what was chosen in the menu. */
export function createPageActions({
  windows,
  manager,
  assistant,
  bridge,
}: {
  windows: Pick<Windows, 'focused'>
  manager: Pick<WindowManager, 'getMainWindow' | 'openCluster' | 'whenLoaded'>
  assistant: Pick<AssistantWindow, 'cluster' | 'current'>
  bridge: Pick<HostBridge, 'push'>
}) {
  return (action: MenuActionName): void => {
    const front = windows.focused() ?? manager.getMainWindow()
    const push = ({ page }: Win) => void bridge.push(page, 'onMenuAction', { action })
    if (!front) return
    if (front !== assistant.current()) return push(front)
    // A page of the Assistant's shows conversations alone: the rest of its cluster has a window of its own.
    const own = ABOUT_CLUSTER.has(action) ? manager.openCluster(assistant.cluster()) : null
    if (own) manager.whenLoaded(own, () => push(own))
  }
}
