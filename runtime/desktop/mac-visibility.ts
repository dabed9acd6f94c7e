import { execFile } from 'node:child_process'

export type Change = 'hide' | 'hideOthers' | 'showAll'

const SCRIPTS: Record<Change, (pid: number) => string> = {
  hide: (pid) => `set visible of (every process whose unix id is ${pid}) to false`,
  hideOthers: (pid) => `set visible of (every process whose visible is true and unix id is not ${pid}) to false`,
  showAll: () => 'set visible of (every process whose background only is false) to true',
}

/** Hides or shows whole applications, as the first menu of every macOS application offers; `pid`: the browser's. */
export const changeVisibility = (change: Change, pid: number): void =>
  // The operator may have forbidden it; the menu of the system itself is still there then.
  void execFile('osascript', ['-e', `tell application "System Events" to ${SCRIPTS[change](pid)}`], () => {})
