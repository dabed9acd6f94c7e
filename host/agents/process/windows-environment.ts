import { isObject } from '#libs/values'
import { realpathSync } from 'node:fs'
import { windowsForm } from './path-forms'

// The environment of a program that the studio starts on Windows: made from nothing, since an inherited variable could
// put another program in its place or have it load further code.

/** The operator's own folders and name. */
const FROM_PARENT = ['USERPROFILE', 'APPDATA', 'LOCALAPPDATA', 'TEMP', 'TMP', 'USERNAME', 'ProgramFiles', 'ProgramData']
const WINDOWS_FOLDER = /^[a-z]:(?:\\[^\\/:*?"<>|;]+)+$/i

/** By any spelling of the name; null when two spellings disagree. */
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

/** What the studio tells its programs of the operator. `windowsDir`: as the system names it, never as inherited. */
export function windowsParentEnv(from: {
  env: NodeJS.ProcessEnv
  windowsDir: string | null
  home: string
}): Record<string, string> {
  const SystemRoot = windowsFolder({ SystemRoot: from.windowsDir })
  return { HOME: from.home, ...valuesFrom(from.env), SystemRoot }
}

/** All that a program gets to see, made from what `windowsParentEnv` tells. */
export function windowsEnv(parentEnv: Record<string, string>): Record<string, string> {
  const windir = windowsFolder(parentEnv)
  const system = `${windir}\\System32`
  return {
    SystemRoot: windir,
    windir,
    ...valuesFrom(parentEnv),
    PATH: [system, windir, `${system}\\Wbem`, `${system}\\WindowsPowerShell\\v1.0`].join(';'),
    // Programs only: a bare name never runs a script,
    PATHEXT: '.COM;.EXE',
    ComSpec: `${system}\\cmd.exe`,
    // nor anything from the working folder.
    NoDefaultCurrentDirectoryInExePath: '1',
  }
}

/** The kernel's own link to the folder that Windows lives in. */
const SYSTEM_ROOT_LINK = '\\\\?\\GLOBALROOT\\SystemRoot'

/** As `C:\Windows`, asked of the system; null when that names no folder on a drive. */
export function windowsDirectory({ realpath = realpathSync.native as (path: string) => string } = {}): string | null {
  try {
    const folder = windowsForm(realpath(SYSTEM_ROOT_LINK))
    return folder !== null && /^[A-Z]:\\[^\\]/.test(folder) ? folder : null
  } catch {
    return null
  }
}
