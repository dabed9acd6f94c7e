import { expect, test } from 'vitest'
import { isPreviewOrigin } from './preview-origin'

const LOCAL = ['kelm-studio://app', 'http://localhost', 'http://127.0.0.1:3000', 'https://[::1]:8443']

test.each(LOCAL)('%s may', (origin) => {
  expect(isPreviewOrigin(origin)).toBe(true)
})

test.each([
  'kelm-studio://app/',
  'http://localhost/',
  'http://127.0.0.2',
  'http://localhost.evil.example',
  'http://localhost:80\n',
  'https://evil.example?http://localhost',
  '',
  null,
])('%j may not', (origin) => {
  expect(isPreviewOrigin(origin)).toBe(false)
})
