import { expect, test } from 'vitest'
import { createEarlierTools } from './earlier-tools'

const id = (number: number) => `conv-${String(number).padStart(8, '0')}`
const all = Array.from({ length: 26 }, (_, at) => ({ id: id(at), title: `Talk ${at}`, createdAt: 0, updatedAt: at }))

async function ask(args: object, list = all) {
  const records = { list: () => list, recap: (_: string, of: string) => (of === id(25) ? '' : `Said in ${of}`) }
  const tools = createEarlierTools(records, { cluster: 'a', conversation: id(0) })
  const { content } = await tools.call('studio_conversations', args as Record<string, unknown>)
  return JSON.parse((content[0] as { text: string }).text)
}

test('a conversation can look up the others, and never itself', async () => {
  const listed = await ask({ conversation: '' })
  expect(Object.keys(listed)).toEqual(['note', 'conversations'])
  expect(listed.conversations).toHaveLength(20)
  expect(listed.conversations[0]).toEqual({ id: id(1), title: 'Talk 1', last_active: '1970-01-01T00:00:00.001Z' })
  expect(await ask({}, all.slice(0, 1))).toMatchObject({ conversations: [], none: expect.any(String) })
  expect(await ask({ conversation: id(24) })).toMatchObject({ title: 'Talk 24', said: `Said in ${id(24)}` })
  expect(await ask({ conversation: id(25) })).toMatchObject({ said: 'Nothing was said in it.' })
  for (const stranger of [id(0), id(99), '../secrets', 7])
    await expect(ask({ conversation: stranger })).rejects.toThrow('not one of the earlier conversations')
})
