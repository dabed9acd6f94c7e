import { expect, test } from 'vitest'
import { createClusterReads } from './cluster-reads'
import { textResult } from './runs'
import { guid } from './test-gate'

test('a run for real is held to the blocks of all blueprints that it calls, however far that leads', async () => {
  const [orders, shared, mail] = ['a', 'b', 'c'].map(guid) as [string, string, string]
  const block = (name: string, fields: object) => ({
    _meta: { guid: name },
    type: 'function_custom_execute',
    ...fields,
  })
  const calls = (blueprint_guid: string) => ({ function: { _meta: { guid: 'start' }, blueprint_guid } })
  const blueprints: Record<string, object[]> = {
    [orders]: [block('order', calls(shared))],
    // They call each other in a ring.
    [shared]: [block('share', calls(mail)), block('back', calls(orders))],
    [mail]: [block('send', { type: 'function_email', to: 'Ann' })],
  }
  const { graphOf } = createClusterReads({
    agentHost: {
      callTool: async (_cluster, _name, args) =>
        textResult(JSON.stringify({ actions: blueprints[(args as { guid: string }).guid] })),
    },
    workspaceFor: () => '/nowhere',
    usernameOf: () => null,
  })
  const read = () => graphOf({ conversation: 'conv-1', cluster: 'a.example' }, orders, [], true)

  const judged = await read()
  expect(await read()).toEqual(judged)
  const [send] = blueprints[mail]!
  blueprints[mail] = [{ ...send, unsaved: { ...send, to: 'Bo' } }]
  expect(await read()).toEqual(judged)
  blueprints[mail] = [{ ...send, to: 'Bo' }]
  expect(await read()).not.toEqual(judged)
})
