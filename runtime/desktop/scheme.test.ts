import { spawnSync } from 'node:child_process'
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { build } from 'rolldown'
import { expect, onTestFinished, test, vi } from 'vitest'
import { registerScheme } from './scheme'

test.runIf(process.platform === 'linux')(
  'a link reaches the application without showing in its arguments',
  async () => {
    const folder = mkdtempSync(join(tmpdir(), 'kelm-scheme-'))
    onTestFinished(() => rmSync(folder, { recursive: true }))
    const [program, seen] = [join(folder, 'program.mjs'), join(folder, 'seen')]
    await build({
      input: join(import.meta.dirname, 'hide-arguments.ts'),
      platform: 'node',
      output: { file: join(folder, 'hide.mjs') },
      logLevel: 'warn',
    })
    writeFileSync(
      program,
      `import './hide.mjs'
    import { readFileSync, renameSync, writeFileSync } from 'node:fs'
    const shown = readFileSync('/proc/self/cmdline', 'utf8').replaceAll('\\0', '')
    writeFileSync('${seen}.new', JSON.stringify([process.argv.slice(2), shown, process.env.KELM_STUDIO_LINK ?? null]))
    renameSync('${seen}.new', '${seen}')`,
    )
    writeFileSync(join(folder, 'xdg-mime'), '#!/bin/sh\n', { mode: 0o755 })
    vi.stubEnv('XDG_DATA_HOME', folder)
    vi.stubEnv('PATH', folder + delimiter + process.env.PATH)
    const argv = process.argv
    process.argv = [process.execPath, program]
    onTestFinished(() => {
      process.argv = argv
      vi.unstubAllEnvs()
    })

    await registerScheme({ scheme: 'kelm', name: 'Kelm Studio', icon: 'icon.png' })
    spawnSync(join(folder, 'kelm-studio', 'open'), ["kelm://it's/secret"])
    await vi.waitFor(() => expect(existsSync(seen)).toBe(true), 15_000)
    expect(JSON.parse(readFileSync(seen, 'utf8'))).toEqual([["kelm://it's/secret"], 'kelm-studio', null])
  },
)
