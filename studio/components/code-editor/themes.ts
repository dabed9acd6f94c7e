import { readPreference, writePreference } from '#core/window/preferences'
import type { Extension } from '@codemirror/state'
import { dracula } from '@uiw/codemirror-theme-dracula'
import { githubDark } from '@uiw/codemirror-theme-github'
import { solarizedDark } from '@uiw/codemirror-theme-solarized'
import { tokyoNight } from '@uiw/codemirror-theme-tokyo-night'
import { tokyoNightStorm } from '@uiw/codemirror-theme-tokyo-night-storm'

/** The themes, in the order in which they are offered. */
export const CODE_THEMES = { githubDark, dracula, tokyoNight, tokyoNightStorm, solarizedDark } satisfies Record<
  string,
  Extension
>
export type CodeTheme = keyof typeof CODE_THEMES

/** The place on this device where the choice is kept, and the names of the themes there. */
export interface ThemeChoice {
  key: string
  titles?: Readonly<Record<CodeTheme, string>>
}

/** One choice for all editors that have none of their own. */
export const SHARED_CHOICE: ThemeChoice = { key: 'kelm:code:preferences:theme' }

export function chosenCodeTheme({ key } = SHARED_CHOICE): CodeTheme {
  const name = readPreference(key) ?? ''
  return Object.hasOwn(CODE_THEMES, name) ? (name as CodeTheme) : 'githubDark'
}

export const rememberCodeTheme = (name: CodeTheme, { key } = SHARED_CHOICE): void => writePreference(key, name)
