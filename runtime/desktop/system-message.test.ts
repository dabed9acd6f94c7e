import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { showSystemMessage } from './system-message'

const onLinux = test.runIf(process.platform === 'linux')

onLinux('whatever program the desktop has shows it, and none does without a screen', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'kelm-message-'))
  const program = join(folder, 'xmessage')
  writeFileSync(program, '#!/bin/sh\necho "$4" >> "$0.shown"\n')
  chmodSync(program, 0o700)
  vi.stubEnv('PATH', folder)
  vi.stubEnv('WAYLAND_DISPLAY', '')
  onTestFinished(() => {
    vi.unstubAllEnvs()
    rmSync(folder, { recursive: true })
  })

  vi.stubEnv('DISPLAY', '')
  await showSystemMessage('Kelm Studio', 'unseen')
  vi.stubEnv('DISPLAY', ':1')
  await showSystemMessage('Kelm Studio', 'seen')
  await vi.waitFor(() => expect(readFileSync(`${program}.shown`, 'utf8')).toBe('seen\n'), 10_000)
})
