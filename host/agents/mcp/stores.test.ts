import { chmodSync, existsSync, mkdirSync, readFileSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { recordingLog, temporaryFolder } from '../../lib/test-tools'
import { createAudit } from './audit'
import { createCredentials } from './credentials'
import { createToolCache } from './tool-cache'

const modeOf = (path: string) => statSync(path).mode & 0o777

test('a token is made once, stays over restarts, and is replaced at once', () => {
  const tokenPath = join(temporaryFolder(), 'mcp-token')
  const start = () => createCredentials({ tokenPath, log: recordingLog() })
  const credentials = start()
  const first = credentials.token()
  expect(first).toMatch(/^[\w-]{43}$/)
  writeFileSync(tokenPath, `${first}\n`)
  chmodSync(tokenPath, 0o644)
  expect(start().token()).toBe(first)
  expect(modeOf(tokenPath)).toBe(0o600)

  const second = credentials.rotate()
  expect(second).not.toBe(first)
  expect([credentials.token(), start().token(), readFileSync(tokenPath, 'utf8')]).toEqual([second, second, second])
})

test('a new token never stands where others can read it', () => {
  const folder = temporaryFolder()
  const [tokenPath, elsewhere] = [join(folder, 'mcp-token'), join(folder, 'public')]
  writeFileSync(elsewhere, ' ')
  symlinkSync(elsewhere, tokenPath)
  const log = recordingLog()
  const token = createCredentials({ tokenPath, log }).token()
  expect([readFileSync(elsewhere, 'utf8'), readFileSync(tokenPath, 'utf8')]).toEqual([' ', token])
  expect(modeOf(tokenPath)).toBe(0o600)
  expect(log.lines.join()).not.toContain(token)
})

test('a token that can not be kept is none', () => {
  const tokenPath = join(temporaryFolder(), 'missing', 'mcp-token')
  const credentials = createCredentials({ tokenPath, log: recordingLog() })
  expect(credentials.token).toThrow('ENOENT')
  mkdirSync(join(tokenPath, '..'))
  expect(credentials.token()).toBe(readFileSync(tokenPath, 'utf8'))
})

test('the log tells what was done, and nothing that was typed', () => {
  const auditPath = join(temporaryFolder(), 'mcp-activity.log')
  const audit = createAudit({ auditPath, log: recordingLog(), now: () => 0, maxBytes: 500 })
  const lines = () =>
    readFileSync(auditPath, 'utf8')
      .trimEnd()
      .split('\n')
      .map((line) => JSON.parse(line))
  const call = { cluster: 'a.test', tool: 'stage_flow', ok: true, ms: 5 }

  audit.record({ ...call, args: { guids: ['secret'], actions: 'secret' } })
  expect(lines()).toEqual([{ at: '1970-01-01T00:00:00.000Z', ...call, args: ['actions', 'guids'] }])
  expect(modeOf(auditPath)).toBe(0o600)

  const endless = 'x'.repeat(9999)
  audit.record({ ...call, tool: endless, ok: false, args: { [endless]: 1 }, error: endless })
  const [, { tool, args, error }] = lines()
  expect([tool.length, args[0].length, error.length]).toEqual([200, 200, 500])

  audit.record({ ...call, args: ['no', 'names'] })
  expect(lines()).toEqual([expect.objectContaining({ args: [] })])
  expect(readFileSync(`${auditPath}.1`, 'utf8')).toContain(endless.slice(0, 200))
  expect(modeOf(auditPath)).toBe(0o600)
})

test('a log that can not be written costs its line alone', () => {
  const log = recordingLog()
  const auditPath = join(temporaryFolder(), 'missing', 'log')
  createAudit({ auditPath, log }).record({ cluster: 'a.test', tool: 'x', ok: true, ms: 1, args: null })
  expect(log.lines).toEqual([expect.stringMatching('^warn: could not write to the external agent audit log: ENOENT')])
})

test('the tools of another version are forgotten', () => {
  const cachePath = join(temporaryFolder(), 'mcp-tools.json')
  const cache = (appVersion: string) => createToolCache({ cachePath, appVersion, log: recordingLog() })
  const tools = [{ name: 'get_flow', description: '', inputSchema: {} }]
  expect([cache('1').recall(), cache('1').remember([]), existsSync(cachePath)]).toEqual([null, false, false])
  expect([cache('1').remember(tools), cache('1').remember(tools)]).toEqual([true, false])
  expect([cache('1').recall(), cache('2').recall()]).toEqual([tools, null])
})
