import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { hasScreen } from './screen'

const isWindows = process.platform === 'win32'

type Command = [program: string, ...args: string[]]

const ALERT = 'on run argv\ndisplay alert (item 1 of argv) message (item 2 of argv) as critical\nend run'
const BOX =
  'Add-Type -AssemblyName PresentationFramework; [Windows.MessageBox]::Show($env:KELM_TEXT, $env:KELM_TITLE, 0, 16)'

/** The programs of the system that can show a message, the best first: on Linux that depends on the desktop. */
function commandsFor(title: string, text: string): Command[] {
  if (process.platform === 'darwin') return [['osascript', '-e', ALERT, title, text]]
  if (isWindows) return [['powershell.exe', '-NoProfile', '-WindowStyle', 'Hidden', '-Command', BOX]]
  return [
    ['zenity', '--error', '--no-markup', '--width=480', `--title=${title}`, `--text=${text}`],
    ['kdialog', '--title', title, '--error', text],
    ['xmessage', '-center', '-title', title, text],
    ['notify-send', '--urgency=critical', title, text],
  ]
}

/** Tells the operator something without the browser, in a box that may outlive this process. */
export async function showSystemMessage(title: string, text: string): Promise<void> {
  if (!hasScreen()) return
  const env = { ...process.env, KELM_TITLE: title, KELM_TEXT: text }
  // On Windows the program does nothing when detached, and would end with this process.
  const detached = !isWindows
  for (const [program, ...args] of commandsFor(title, text)) {
    const box = spawn(program, args, { env, detached, stdio: 'ignore' })
    const isThere = await once(box, detached ? 'spawn' : 'exit').catch(() => false)
    if (isThere) return
  }
}
