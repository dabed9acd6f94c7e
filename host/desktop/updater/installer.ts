import { execFile, spawn } from 'node:child_process'
import { basename, join } from 'node:path'
import { promisify } from 'node:util'

/** The system's own way to install an update. */
export interface Installer {
  /** Rejects unless the system finds on it the signature that this application has. */
  verify(file: string): Promise<void>
  /** Installs as soon as this process has ended. */
  install(file: string, restart: boolean): void
}

const run = promisify(execFile)
const leave = (command: string, args: string[]): void =>
  spawn(command, args, { detached: true, stdio: 'ignore' }).unref()

/** Tells whether an update has this application's signature. Paths go in as values, never as part of the command. */
const SIGNED_BY_US = `
  $update = Get-AuthenticodeSignature -LiteralPath $env:KELM_UPDATE
  $running = Get-AuthenticodeSignature -LiteralPath $env:KELM_RUNNING
  $ours = $running.SignerCertificate.Subject
  if ($update.Status -ne 'Valid' -or -not $ours -or $update.SignerCertificate.Subject -ne $ours) { exit 1 }
`

const SWAP = `
  while kill -0 "$1" 2>/dev/null; do sleep 0.2; done
  rm -rf "$3.old"
  mv "$3" "$3.old" && if mv "$2" "$3"; then rm -rf "$3.old"; else mv "$3.old" "$3"; fi
  [ "$4" = restart ] && open "$3"
`

/** `application`: the installed program file on Windows, the application's folder on macOS. */
export function systemInstaller(platform: NodeJS.Platform, application: string): Installer {
  if (platform === 'win32') {
    return {
      async verify(file) {
        const env = { ...process.env, KELM_UPDATE: file, KELM_RUNNING: application }
        await run('powershell.exe', ['-NoProfile', '-NonInteractive', '-Command', SIGNED_BY_US], { env })
      },
      install: (file, restart) => leave(file, restart ? ['/S', '/RESTART'] : ['/S']),
    }
  }
  const unpacked = (archive: string): string => join(`${archive}.unpacked`, basename(application))
  return {
    async verify(archive) {
      await run('ditto', ['-x', '-k', archive, `${archive}.unpacked`])
      const { stdout } = await run('codesign', ['--display', '--requirements', '-', application])
      const requirement = /^designated => (.+)$/m.exec(stdout)?.[1]
      if (!requirement) throw new Error('This application is not signed, so no update can be checked')
      await run('codesign', ['--verify', '--deep', '--strict', `-R=${requirement}`, unpacked(archive)])
    },
    install: (archive, restart) =>
      leave('sh', ['-c', SWAP, 'sh', String(process.pid), unpacked(archive), application, restart ? 'restart' : '']),
  }
}
