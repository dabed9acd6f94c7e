import { readPreference, writePreference } from '#core/user-settings/preferences'
import type { Extension } from '@codemirror/state'
import { dracula } from '@uiw/codemirror-theme-dracula'
import { githubDark } from '@uiw/codemirror-theme-github'
import { solarizedDark } from '@uiw/codemirror-theme-solarized'
import { tokyoNight } from '@uiw/codemirror-theme-tokyo-night'
import { tokyoNightStorm } from '@uiw/codemirror-theme-tokyo-night-storm'

/** In the order in which they are offered. */
export const CODE_THEMES = { githubDark, dracula, tokyoNight, tokyoNightStorm, solarizedDark } satisfies Record<
  string,
  Extension
>
export type CodeTheme = keyof typeof CODE_THEMES

const KEY = 'kelm:code:preferences:theme'

/** One choice for all editors of this device. */
export function chosenCodeTheme(): CodeTheme {
  const name = readPreference(KEY) ?? ''
  return Object.hasOwn(CODE_THEMES, name) ? (name as CodeTheme) : 'githubDark'
}

export const rememberCodeTheme = (name: CodeTheme): void => writePreference(KEY, name)
