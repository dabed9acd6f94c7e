// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import { Utils } from './utils'

const long = 'x'.repeat(40)

test.each([
  [null, ''],
  [{ created_by: { user: { firstname: 'Mirela', lastname: 'Okafor' } }, user: { name: 'other' } }, 'Mirela Okafor'],
  [{ created_by: 'guid', user: { lastname: 'Okafor' } }, 'Okafor'],
  [{ name: 'Importer', username: 'import' }, 'Importer'],
  [{ firstname: null, username: 'import' }, 'import'],
  [{}, ''],
  [{ name: long }, long],
  [{ name: `${long}y` }, `${long}...`],
])('the author of %j is %j', (record, name) => {
  expect(Utils.getCreatedByName(record)).toBe(name)
})

test('the renderer decides about hardware acceleration, and is asked until it answers', () => {
  let renderer: string | null = null
  const context = {
    getExtension: () => (renderer === null ? null : { UNMASKED_RENDERER_WEBGL: 1 }),
    getParameter: () => renderer,
  }
  vi.spyOn(HTMLCanvasElement.prototype, 'getContext').mockReturnValue(context as never)
  expect(Utils.checkHardwareAccelerationStatus()).toBeUndefined()
  renderer = 'ANGLE (NVIDIA, SwiftShader)'
  expect(Utils.checkHardwareAccelerationStatus()).toBe(false)
  renderer = 'ANGLE (NVIDIA, GeForce)'
  expect(Utils.checkHardwareAccelerationStatus()).toBe(false)
})
