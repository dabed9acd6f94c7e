import { join } from 'node:path'

/** The folder in which this system keeps what belongs to one user's application. */
export function dataFolder(name: string, from: { platform: string; env: NodeJS.ProcessEnv; home: string }): string {
  const { platform, env, home } = from
  if (platform === 'darwin') return join(home, 'Library', 'Application Support', name)
  if (platform === 'win32') return join(env.APPDATA || join(home, 'AppData', 'Roaming'), name)
  return join(env.XDG_CONFIG_HOME || join(home, '.config'), name)
}
