import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { recordingLog, temporaryFolder } from './test-tools'
import { createSettings } from './settings'

test('keeps every key by itself, and hands out values that nobody shares', () => {
  const path = join(temporaryFolder(), 'settings.json')
  const settings = createSettings({ path, log: recordingLog() })
  expect(settings.get('mcp', 'fallback')).toBe('fallback')
  expect(settings.get('toString')).toBeNull()
  settings.set('assistantEngine', null)
  settings.set('windows', { lastOpen: ['a.example'] })
  settings.set('__proto__', { lastOpen: [] })
  ;(settings.get('windows') as { lastOpen: string[] }).lastOpen.push('b.example')
  expect(settings.get('windows')).toEqual({ lastOpen: ['a.example'] })
  expect(settings.get('assistantEngine', 'fallback')).toBeNull()
  expect(settings.get('__proto__')).toEqual({ lastOpen: [] })
  expect(JSON.parse(readFileSync(path, 'utf8')).version).toBe(1)
})

test('a document of another version is written back as it was', () => {
  const path = join(temporaryFolder(), 'settings.json')
  writeFileSync(path, '{"version":2,"values":{"a":1},"more":true}')
  createSettings({ path, log: recordingLog() }).set('b', 2)
  expect(JSON.parse(readFileSync(path, 'utf8'))).toEqual({ version: 2, values: { a: 1, b: 2 }, more: true })
})
