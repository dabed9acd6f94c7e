import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { createAppScheme } from './app-scheme'

const folder = mkdtempSync(join(tmpdir(), 'kelm-scheme-'))
mkdirSync(join(folder, 'dist/assets'), { recursive: true })
mkdirSync(join(folder, 'dist-private'))
writeFileSync(join(folder, 'dist/index.html'), 'start page')
writeFileSync(join(folder, 'dist/assets/app.js'), 'script')
writeFileSync(join(folder, 'dist-private/secret'), 'secret')
writeFileSync(join(folder, 'secret'), 'secret')
afterAll(() => rmSync(folder, { recursive: true }))

test.each([
  ['/', 'start page', 'text/html; charset=utf-8'],
  ['/a.example/home', 'start page', 'text/html; charset=utf-8'],
  ['/assets', 'start page', 'text/html; charset=utf-8'],
  ['/assets/app.js?v=1', 'script', 'text/javascript; charset=utf-8'],
  ['/assets/%2e%2e/assets/app.js', 'script', 'text/javascript; charset=utf-8'],
  ['/../secret', 'start page', 'text/html; charset=utf-8'],
  ['/..%2fsecret', 'start page', 'text/html; charset=utf-8'],
  ['/%2e%2e%2fdist-private%2fsecret', 'start page', 'text/html; charset=utf-8'],
  ['/assets/..%2f..%2f..%2fsecret', 'start page', 'text/html; charset=utf-8'],
  ['/..%5csecret', 'start page', 'text/html; charset=utf-8'],
  ['/a%00b', 'start page', 'text/html; charset=utf-8'],
])('%s is answered with the %s', async (path, body, type) => {
  const served = await createAppScheme(join(folder, 'dist'))(`kelm-studio://app${path}`)
  expect([served.status, served.headers['Content-Type'], String(served.body)]).toEqual([200, type, body])
})

test('without a bundle, or with a path nobody can read, the request fails', async () => {
  await expect(createAppScheme(join(folder, 'gone'))('kelm-studio://app/')).rejects.toThrow()
  await expect(createAppScheme(join(folder, 'dist'))('kelm-studio://app/%E0%A4')).rejects.toThrow()
})
