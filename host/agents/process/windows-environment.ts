import { isObject } from '#libs/values'
import { realpathSync } from 'node:fs'
import { windowsForm } from './path-forms'

// The environment of a program that the studio starts on Windows: made from nothing, since an inherited variable could
// put another program in its place or have it load further code.

/** The variables that hold the operator's own folders and name. */
const FROM_PARENT = ['USERPROFILE', 'APPDATA', 'LOCALAPPDATA', 'TEMP', 'TMP', 'USERNAME', 'ProgramFiles', 'ProgramData']
const WINDOWS_FOLDER = /^[a-z]:(?:\\[^\\/:*?"<>|;]+)+$/i

/** The variable's value by any spelling of its name; null when two spellings disagree. */
export function envValue(env: unknown, name: string): string | null {
  if (!isObject(env)) return null
  const values = Object.entries(env).flatMap(([key, value]) =>
    key.toLowerCase() === name.toLowerCase() && typeof value === 'string' && value !== '' ? [value] : [],
  )
  return new Set(values).size === 1 ? values[0]! : null
}

const valuesFrom = (env: unknown): Record<string, string> =>
  Object.fromEntries(
    FROM_PARENT.flatMap((name) => {
      const value = envValue(env, name)
      return value === null ? [] : [[name, value]]
    }),
  )

function windowsFolder(env: unknown): string {
  const folder = envValue(env, 'SystemRoot')
  if (folder !== null && WINDOWS_FOLDER.test(folder)) return folder
  throw new Error('The Windows folder is not known, so no engine can be started.')
}

/** The operator's variables for the studio's own programs. `windowsDir`: as the system names it, never as inherited. */
export function windowsParentEnv(from: {
  env: NodeJS.ProcessEnv
  windowsDir: string | null
  home: string
}): Record<string, string> {
  const SystemRoot = windowsFolder({ SystemRoot: from.windowsDir })
  return { HOME: from.home, ...valuesFrom(from.env), SystemRoot }
}

/** The whole environment of a program, made from what `windowsParentEnv` answers. */
export function windowsEnv(parentEnv: Record<string, string>): Record<string, string> {
  const windir = windowsFolder(parentEnv)
  const system = `${windir}\\System32`
  return {
    SystemRoot: windir,
    windir,
    ...valuesFrom(parentEnv),
    PATH: [system, windir, `${system}\\Wbem`, `${system}\\WindowsPowerShell\\v1.0`].join(';'),
    // A bare name runs programs only, never a script.
    PATHEXT: '.COM;.EXE',
    ComSpec: `${system}\\cmd.exe`,
    // A bare name runs nothing from the working folder.
    NoDefaultCurrentDirectoryInExePath: '1',
  }
}

/** The kernel's own link to the folder that Windows lives in. */
const SYSTEM_ROOT_LINK = '\\\\?\\GLOBALROOT\\SystemRoot'

/** The Windows folder as the system names it, like `C:\Windows`; null when that is no folder on a drive. */
export function windowsDirectory({ realpath = realpathSync.native as (path: string) => string } = {}): string | null {
  try {
    const folder = windowsForm(realpath(SYSTEM_ROOT_LINK))
    return folder !== null && /^[A-Z]:\\[^\\]/.test(folder) ? folder : null
  } catch {
    return null
  }
}
