import { envValue } from '../../agents/process/windows-environment'
import type { Environment, ListFolder } from './contract'

// Where installers on Windows put programs. These folders may come from the environment: what lies there is trusted for
// its signature alone.

export interface WindowsPlaces {
  appData: string
  localAppData: string
  programFiles: string | null
}

export const windowsPlaces = (home: string, env: Environment): WindowsPlaces => ({
  appData: envValue(env, 'APPDATA') ?? `${home}\\AppData\\Roaming`,
  localAppData: envValue(env, 'LOCALAPPDATA') ?? `${home}\\AppData\\Local`,
  programFiles: envValue(env, 'ProgramFiles'),
})

/** Where WinGet puts a program, for this operator and then for all: a link, and the folder of each source's package. */
export function wingetPlaces(
  { localAppData, programFiles }: WindowsPlaces,
  { id, link, files = [link] }: { id: string; link: string; files?: readonly string[] },
  list: ListFolder,
): string[] {
  const roots = [`${localAppData}\\Microsoft\\WinGet`, ...(programFiles === null ? [] : [`${programFiles}\\WinGet`])]
  return roots.flatMap((root) => [
    `${root}\\Links\\${link}`,
    ...(list(`${root}\\Packages`) ?? [])
      .filter((name) => name.startsWith(`${id}_`))
      .toSorted()
      .flatMap((name) => files.map((file) => `${root}\\Packages\\${name}\\${file}`)),
  ])
}
