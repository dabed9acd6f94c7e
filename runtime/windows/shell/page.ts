import { watchCalm } from '#libs/calm'
import { SHELL_ORIGIN } from '../../addresses'
import { RUNTIME_WORLD } from '../../pages/page'
import { shellBoxes } from './boxes'
import { shellFrames } from './frames'
import { shellMenu } from './menu'
import { SHELL_STYLE } from './style'

/** What the shell page tells this process, each as `[type, data]`. */
export interface ShellMessages {
  ready: null
  /** The room for pages. */
  size: { width: number; height: number }
  /** A menu item, by its id. */
  press: string
  box: { id: number; button: number; checked: boolean }
}
/** The parts of the shell page that its menu and its boxes share. */
export interface ShellParts {
  keepFocus(): () => void
  watchCalm: typeof watchCalm
}
export type Tell = <M extends keyof ShellMessages>(type: M, data: ShellMessages[M]) => void

/**
 * The page around a window's frames. It has no script of its own: what it does is done from the runtime's world, so
 * nothing that a frame could reach ever stands in it.
 */
export const shellHtml = (icon: string) => `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<title>Kelm Studio</title>
<link rel="icon" href="${icon}">
<style>${SHELL_STYLE}</style>
<nav id="menu" role="menubar" hidden></nav>
<main id="stage"></main>
</html>`

export const SHELL_FONT = `${SHELL_ORIGIN}/font.woff2`
export const SHELL_HEADERS = {
  // The shell keeps its new window's process. The next one, which the browser holds ready, is left to the first page.
  'origin-agent-cluster': '?0',
  'content-type': 'text/html; charset=utf-8',
  'content-security-policy':
    "default-src 'none'; style-src 'unsafe-inline'; img-src data:; font-src 'self'; frame-src http: https:",
}

/** Publishes `kelmShell` in the runtime's world of the shell page, and nowhere else. */
export const shellScript = (binding: string, origin: string) => ({
  source: `if (location.origin === ${JSON.stringify(origin)} && top === window) {
    const tell = (type, data) => globalThis[${JSON.stringify(binding)}](JSON.stringify([type, data]))
    globalThis.kelmShell = { watchCalm: ${watchCalm} }
    for (const part of [${shellFrames}, ${shellMenu}, ${shellBoxes}]) Object.assign(kelmShell, part(tell, kelmShell))
  }`,
  world: RUNTIME_WORLD,
})
