import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { build } from 'rolldown'
import { expect, onTestFinished, test } from 'vitest'
import { recordingLog, temporaryFolder } from '../lib/test-tools'
import { createFakeRuntime } from '../lib/runtime-fake'
import { createVault } from './vault'

const HOSTS = ['a.example', 'b.example', 'c.example', 'd.example']

/** Saves a session of every cluster in turn; the disk takes only a part of the last write, and then nothing more. */
const writer = (vault: string, path: string, token: string, part: number): string => `
  import fs from 'node:fs'
  import { syncBuiltinESMExports } from 'node:module'
  let whole = ${HOSTS.length - 1}
  const write = fs.writeFileSync
  fs.writeFileSync = (path, text, options) => {
    if (whole-- > 0) return write(path, text, options)
    write(path, text.slice(0, text.length * ${part}), options)
    fs.writeSync(1, 'writing')
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0)
  }
  syncBuiltinESMExports()
  const { createVault } = await import(${JSON.stringify(vault)})
  const log = { info() {}, warn: console.error, error: console.error }
  const secrets = { available: () => true, encrypt: (text) => Buffer.from(text).map((byte) => byte ^ 0x5a) }
  const vault = createVault({ path: ${JSON.stringify(path)}, log, secrets })
  for (const host of ${JSON.stringify(HOSTS)}) vault.save({ host, username: '', token: '${token}' })`

test('a process killed in the middle of a write, again and again, loses no session', { timeout: 60_000 }, async () => {
  const folder = temporaryFolder()
  const path = join(folder, 'sessions.json')
  const bundle = join(folder, 'vault.mjs')
  const input = join(import.meta.dirname, 'vault.ts')
  await build({ input, platform: 'node', output: { file: bundle }, logLevel: 'warn' })

  const log = recordingLog()
  const vault = createVault({ path, log, secrets: createFakeRuntime().runtime.secrets })
  for (const host of HOSTS) vault.save({ host, username: '', token: 'first' })

  for (const [round, part] of [0, 0.5, 1, 0.1, 0.9].entries()) {
    const child = spawn(process.execPath, ['--input-type=module', '-e', writer(bundle, path, `${round}`, part)], {
      stdio: ['ignore', 'pipe', 'inherit'],
    })
    onTestFinished(() => void child.kill('SIGKILL'))
    const exit = once(child, 'exit')
    await Promise.race([once(child.stdout, 'data'), exit])
    child.kill('SIGKILL')
    expect(await exit).toEqual([null, 'SIGKILL'])
    const token = `${round}`
    expect(HOSTS.map((host) => vault.get(host)?.token)).toEqual([token, token, token, 'first'])
  }
  expect(log.lines).toEqual([])
})
