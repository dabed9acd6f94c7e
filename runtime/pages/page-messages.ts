import { SHELL_ORIGIN, toHost } from '../addresses'
import type { Context, Frames } from '../browser/frames'
import { documentAddress } from './page'
import type { Shown } from './page'
import type { GuardMessages } from './page-guard'
import type { ShellMessages } from '../windows/shell/page'
import type { StudioWindow } from '../windows/window'
import type { StudioWindows } from '../windows/windows'

type Answers<Messages> = { [M in keyof Messages]: (data: Messages[M], window: StudioWindow) => void }

/** Hears what the runtime's own scripts say: those in every page, and the one of the shell page around them. */
export function createPageMessages({
  shown,
  windows,
  press,
  answered,
}: {
  shown: Shown
  windows: StudioWindows
  /** A menu item's click or keys. */
  press: (id: string, window: StudioWindow) => void
  answered: (box: ShellMessages['box']) => void
}) {
  const fromShell: Answers<ShellMessages> = {
    ready: (_, window) => window.shellReady(),
    size: (size, window) => window.sized(size),
    press: (id, window) => press(id, window),
    box: (answer) => answered(answer),
  }

  return (frames: Frames, context: Context, text: string) => {
    const [type, data] = JSON.parse(text) as [string, never]
    const outermost = [...frames.outwards(context.frame)].at(-1)
    const window = windows.all().find(({ native }) => native?.host.id === outermost)
    if (!window) return
    // A sign-in page may stand where the shell does: only the shell's own origin speaks for the window.
    const isShell = context.frame === outermost && frames.origin(context.frame) === SHELL_ORIGIN
    if (isShell && Object.hasOwn(fromShell, type)) return fromShell[type as keyof ShellMessages](data, window)

    const owner = shown.owner(frames, context.frame)
    const from = owner && { page: owner.page, url: documentAddress(frames, context.frame) }
    const fromGuard: Answers<GuardMessages> = {
      // A page opens windows on its own origin itself. For another origin none opens, whatever the answer.
      open: (url) => void (from && from.page.rules.open?.(toHost(url), from)),
      follow: (url) => void (from && from.page.rules.navigate?.(url, from)),
      pressed: () => owner?.page.pressed(),
      press: (id) => press(id, window),
      taken: (keys) => owner?.page.keysTaken(keys),
      focus: (came) => void window.checkFocus(came ? owner?.page : undefined),
      title: (title) => void (owner?.page === window.page && owner.top && window.retitle(title)),
    }
    if (Object.hasOwn(fromGuard, type)) fromGuard[type as keyof GuardMessages](data, window)
  }
}
