import * as fc from 'fast-check'
import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { build } from 'rolldown'
import { expect, it } from 'vitest'
import { createLineReader, spawnProgram, startProgram } from './program'

it('reads the same lines however their bytes arrive', () => {
  fc.assert(
    fc.property(fc.uint8Array({ max: 20 }), fc.array(fc.nat(20)), (bytes, cuts) => {
      const [whole, pieces] = [createLineReader(), createLineReader()]
      const text = Buffer.from(bytes.map((byte) => (byte < 90 ? 10 : byte)))
      const ends = [...cuts.toSorted((a, b) => a - b), text.length]
      expect(ends.flatMap((end, at) => pieces(text.subarray(ends[at - 1] ?? 0, end)))).toEqual(whole(text))
    }),
  )
  const read = createLineReader(4)
  expect(read(Buffer.from('abcd\nabc'))).toEqual(['abcd'])
  expect(() => read(Buffer.from('de\n'))).toThrow('more than 4 bytes')
})

/** What is heard of a shell's script, up to its end. */
async function hear(script: string, then = (_program: ReturnType<typeof startProgram>): void => {}) {
  const heard: unknown[] = []
  const options = { cwd: '/', env: { PATH: '/usr/bin:/bin' } }
  await new Promise<void>((ended) => {
    const program = startProgram(spawnProgram, '/bin/sh', ['-c', script], options, {
      lines: (lines) => heard.push(...lines),
      stderr: (bytes) => heard.push(bytes),
      error: () => heard.push('error'),
      exit(code) {
        heard.push(code)
        ended()
      },
    })
    then(program)
  })
  return heard
}

it.skipIf(process.platform === 'win32')('hears all that a program said before its end', async () => {
  expect(await hear('seq 20000; exit 3')).toEqual([...Array(20_000).keys()].map((at) => `${at + 1}`).concat(3 as never))
  // Something that it leaves behind holds its output open.
  const began = Date.now()
  expect(await hear('echo last; sleep 5 &')).toEqual(['last', 0])
  expect(Date.now() - began).toBeLessThan(4000)
})

it('survives a write to a program that is gone', async () => {
  const write = (program: ReturnType<typeof startProgram>): void => void program.write('x'.repeat(1_000_000))
  expect(await hear('exec 0<&-; sleep 0.2', write)).toEqual(['error', 0])
})

it('says of a program that does not exist that it failed and ended', async () => {
  const heard: unknown[] = []
  const ended = new Promise((exit) =>
    startProgram(
      spawnProgram,
      '/no/such/program',
      [],
      { cwd: '/', env: {} },
      {
        lines() {},
        stderr() {},
        error: () => heard.push('error'),
        exit,
      },
    ),
  )
  expect([await ended, heard]).toEqual([null, ['error']])
})

it.skipIf(process.platform === 'win32')('leaves no program behind when the host is killed', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'kelm-engines-'))
  const file = join(folder, 'program.mjs')
  const seconds = `${86_000 + Math.random()}`
  const running = (): boolean => {
    try {
      return execFileSync('pgrep', ['-f', `sleep ${seconds}`]).length > 0
    } catch {
      return false // pgrep fails when there is none.
    }
  }
  try {
    await build({ input: join(import.meta.dirname, 'program.ts'), platform: 'node', output: { file } })
    const host = spawn(process.execPath, [
      '--input-type=module',
      '-e',
      `import { spawnProgram, startProgram } from ${JSON.stringify(file)}
       startProgram(spawnProgram, '/bin/sleep', ['${seconds}'], { cwd: '/', env: {} }, { error() {} })
       setTimeout(() => console.log('started'), 100)`,
    ])
    await once(host.stdout, 'data')
    expect(running()).toBe(true)
    host.kill('SIGKILL')
    await expect.poll(running).toBe(false)
  } finally {
    rmSync(folder, { recursive: true })
  }
})
