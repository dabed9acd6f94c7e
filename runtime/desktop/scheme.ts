import { execFile } from 'node:child_process'
import { chmodSync, mkdirSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'

const run = promisify(execFile)
const quoted = (text: string) => `'${text.replaceAll("'", `'\\''`)}'`

/** Makes this application the one that opens the scheme's links. */
export async function registerScheme({
  scheme,
  name,
  icon,
  dataHome = process.env.XDG_DATA_HOME || join(homedir(), '.local', 'share'),
}: {
  scheme: string
  name: string
  /** A picture file. */
  icon: string
  dataHome?: string
}): Promise<void> {
  if (process.platform !== 'linux') throw new Error(`${scheme} links can be registered on Linux only`)
  const id = `${scheme}-studio`
  const folder = join(dataHome, id)
  const launcher = join(folder, 'open')
  // Some desktops cannot run a quoted path, so a launcher without blanks in its own path carries the real command.
  mkdirSync(folder, { recursive: true })
  // The link has to reach the studio on this data folder.
  const settings = Object.entries(process.env).flatMap(([key, value]) =>
    key.startsWith('KELM_STUDIO_') ? [`${key}=${quoted(value!)}`] : [],
  )
  const command = [process.execPath, ...process.execArgv, process.argv[1]!].map(quoted)
  // In the background: some openers show the link in their own arguments for as long as this runs.
  const line = ['KELM_STUDIO_LINK="$1"', ...settings, ...command].join(' ')
  writeFileSync(launcher, `#!/bin/sh\n${line} &\n`)
  chmodSync(launcher, 0o755)

  const applications = join(dataHome, 'applications')
  mkdirSync(applications, { recursive: true })
  const entry = {
    Type: 'Application',
    Name: name,
    Exec: `${launcher} %u`,
    Icon: icon,
    // By this a panel knows the application's windows.
    StartupWMClass: 'kelm-studio',
    NoDisplay: 'true',
    MimeType: `x-scheme-handler/${scheme};`,
  }
  const lines = Object.entries(entry).map(([key, value]) => `${key}=${value}\n`)
  writeFileSync(join(applications, `${id}.desktop`), `[Desktop Entry]\n${lines.join('')}`)
  await run('xdg-mime', ['default', `${id}.desktop`, `x-scheme-handler/${scheme}`])
}
