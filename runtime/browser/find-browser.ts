import { accessSync, constants } from 'node:fs'
import { delimiter, join } from 'node:path'

interface Machine {
  platform: NodeJS.Platform
  env: NodeJS.ProcessEnv
  runs?: (file: string) => boolean
}

const ON_PATH = [
  'chromium',
  'chromium-browser',
  'google-chrome-stable',
  'google-chrome',
  'microsoft-edge-stable',
  'brave-browser',
]
const MAC_APPS = ['Chromium', 'Google Chrome', 'Microsoft Edge', 'Brave Browser']
const WINDOWS_FILES = [
  ['Chromium', 'Application', 'chrome.exe'],
  ['Google', 'Chrome', 'Application', 'chrome.exe'],
  ['Microsoft', 'Edge', 'Application', 'msedge.exe'],
  ['BraveSoftware', 'Brave-Browser', 'Application', 'brave.exe'],
]

const runsHere = (file: string) => {
  try {
    accessSync(file, constants.X_OK)
    return true
  } catch {
    return false
  }
}

/** The installed browsers that can carry the studio, best first; a chosen one stands alone. */
export function findBrowsers({ platform, env, runs = runsHere }: Machine, chosen = env.KELM_STUDIO_BROWSER): string[] {
  if (chosen) return [chosen]
  const candidates = {
    darwin: () =>
      MAC_APPS.flatMap((name) =>
        ['/Applications', join(env.HOME ?? '/', 'Applications')].map((folder) =>
          join(folder, `${name}.app`, 'Contents', 'MacOS', name),
        ),
      ),
    win32: () =>
      WINDOWS_FILES.flatMap((parts) =>
        [env.ProgramFiles, env['ProgramFiles(x86)'], env.LOCALAPPDATA].flatMap((folder) =>
          folder ? [join(folder, ...parts)] : [],
        ),
      ),
    other: () => {
      const folders = (env.PATH ?? '').split(delimiter).filter(Boolean)
      return ON_PATH.flatMap((name) => folders.map((folder) => join(folder, name)))
    },
  }
  const list = platform === 'darwin' || platform === 'win32' ? candidates[platform]() : candidates.other()
  return list.filter(runs)
}
