import { expect, test } from 'vitest'
import { joinTools, type StudioToolSet } from './tool-sets'

test('studio tools that stand twice are no set, and a name that none serves is refused', async () => {
  const set = (listed: string[], served = listed): StudioToolSet => ({
    definitions: listed.map((name) => ({ name, description: '', inputSchema: {} })),
    has: (name) => served.includes(name),
    call: async () => ({ content: [{ type: 'text', text: served.join(' ') }] }),
  })
  expect(() => joinTools(set(['x']), null, set(['y', 'x']))).toThrow('two studio tool sets serve x')
  const joined = joinTools(set(['x']), set([], ['x', 'hidden']))
  expect(await joined.call('x', {})).toMatchObject({ content: [{ text: 'x' }] })
  expect(await joined.call('hidden', {})).toMatchObject({ content: [{ text: 'x hidden' }] })
  await expect(joined.call('z', {})).rejects.toThrow('not available')
})
