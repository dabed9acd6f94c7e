import { expect, test } from 'vitest'
import { SyncFailure } from './cluster-client'
import { diffManifest, probeManifest } from './manifest'

const [A, B, C] = ['a', 'b', 'c'].map((letter) => letter.repeat(64)) as [string, string, string]
const whole = { manifest: { [A]: 'h1', [B]: 'h2' }, count: 2, complete: true }

test.each([
  [{ code: 404, error: 'DOCUMENT_NOT_FOUND' }, 'envelope carries a top-level "error" ("DOCUMENT_NOT_FOUND")'],
  [{ ...whole, error: null }, 'envelope carries a top-level "error" (null)'],
  [{ guid: A, title: 'Checkout', category: 'page' }, 'envelope has no "manifest" object field'],
  [{ ...whole, complete: 'true' }, 'envelope is missing "complete: true"'],
  [{ ...whole, count: 1 }, '"count" (1) does not match manifest entry count (2)'],
  [{ manifest: {}, count: 0, complete: true }, 'manifest map is empty'],
  [{ manifest: { [A.toUpperCase()]: 'h' }, count: 1, complete: true }, `key "${A.toUpperCase()}" is not guid-shaped`],
  [{ manifest: { [A]: null }, count: 1, complete: true }, `value for "${A}" is not a non-empty hash string (got null)`],
  [[whole], 'envelope is not a plain object'],
  [null, 'envelope is not a plain object'],
])('%j is no manifest', async (answer, detail) => {
  const probe = await probeManifest({ manifest: async () => answer })
  expect(probe).toEqual({ available: false, reason: 'unusable-body', detail })
})

test('the probe tells a manifest from a refusal and never fails', async () => {
  const refusedWith = (error: Error) =>
    probeManifest({
      async manifest() {
        throw error
      },
    })
  expect(await probeManifest({ manifest: async () => whole })).toEqual({ available: true, reason: 'ok' })
  const rejected = { available: false, reason: 'rejected' }
  expect(await refusedWith(new SyncFailure(405, 'no'))).toEqual({ ...rejected, status: 405, detail: 'no' })
  expect(await refusedWith(new Error(''))).toEqual({ ...rejected, status: 0, detail: 'no further detail' })
})

test('only a good manifest says what was changed and deleted', () => {
  const cached = { [A]: 'h1', [B]: 'old', [C]: 'h3', constructor: 'h4' }
  expect(diffManifest({ manifest: whole.manifest, cached })).toEqual({ changed: [B], deleted: [C, 'constructor'] })
  expect(diffManifest({ manifest: { [A]: '' }, cached })).toEqual({ changed: [], deleted: [] })
})
