import { chmodSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { temporaryFolder } from '../../lib/test-tools'
import { systemInstaller } from './installer'

/** The commands of macOS, as far as the installer uses them: an archive is a folder, its signature a file in it. */
const COMMANDS = {
  ditto: 'mkdir -p "$4" && cp -r "$3"/. "$4"',
  codesign: '[ "$1" = --display ] && echo "designated => ours" || grep -q "${4#-R=}" "$5/signature"',
  open: 'touch "$1/opened"',
}

const hasShell = process.platform !== 'win32'

test.runIf(hasShell)('on macOS an update replaces the application, if it is signed like it', async () => {
  const folder = temporaryFolder()
  for (const [name, script] of Object.entries(COMMANDS)) {
    writeFileSync(join(folder, name), `#!/bin/sh\n${script}\n`)
    chmodSync(join(folder, name), 0o755)
  }
  onTestFinished(() => void vi.unstubAllEnvs())
  vi.stubEnv('PATH', `${folder}:${process.env.PATH}`)
  const make = (path: string, signature: string) => {
    mkdirSync(path, { recursive: true })
    writeFileSync(join(path, 'signature'), signature)
  }
  const application = join(folder, "It's Kelm.app")
  make(application, 'old')
  make(join(folder, 'good.zip', "It's Kelm.app"), 'ours')
  make(join(folder, 'bad.zip', "It's Kelm.app"), 'theirs')

  const installer = systemInstaller('darwin', application)
  await expect(installer.verify(join(folder, 'bad.zip'))).rejects.toThrow('codesign')
  await installer.verify(join(folder, 'good.zip'))
  // The installer waits until this process has ended, so it is given the id of one that doesn't run.
  vi.spyOn(process, 'pid', 'get').mockReturnValue(2 ** 30)
  installer.install(join(folder, 'good.zip'), true)
  await vi.waitFor(() => expect(existsSync(join(application, 'opened'))).toBe(true), 4000)
  expect(readFileSync(join(application, 'signature'), 'utf8')).toBe('ours')
  expect(existsSync(`${application}.old`)).toBe(false)
})
