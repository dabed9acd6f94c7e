import { envValue } from '../../agents/process/windows-environment'
import type { Environment, ListFolder } from './contract'

// Where installers on Windows put programs. These folders may come from the environment: what lies there is trusted for
// its signature alone.

export const windowsPlaces = (
  home: string,
  env: Environment,
): { appData: string; localAppData: string; programFiles: string | null } => ({
  appData: envValue(env, 'APPDATA') ?? `${home}\\AppData\\Roaming`,
  localAppData: envValue(env, 'LOCALAPPDATA') ?? `${home}\\AppData\\Local`,
  programFiles: envValue(env, 'ProgramFiles'),
})

/** The folders of a package that WinGet unpacked, one for each source that it came from. */
export const wingetPackages = (folder: string, id: string, list: ListFolder): string[] =>
  (list(folder) ?? [])
    .filter((name) => name.startsWith(`${id}_`))
    .toSorted()
    .map((name) => `${folder}\\${name}`)
