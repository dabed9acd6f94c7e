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

test('blocks are called as on the canvas: by their label, or by the name of their type', async () => {
  const blocks = [
    { _meta: { guid: 'a' }, type: 'value_default', label: 'Greeting', unsaved: { label: 'Hello' } },
    { _meta: { guid: 'b' }, type: 'value_default' },
    { _meta: { guid: 'c' }, type: 'older_block' },
    { _meta: { guid: 'd' }, type: 'value_default', label: 'Not asked for' },
  ]
  const answers: Record<string, object> = {
    get_blueprint_actions: { actions: blocks },
    get_block_schema: { schemas: [{ type: 'value_default', text: 'text' }] },
  }
  const { blockNames } = createClusterReads({
    agentHost: { callTool: async (_cluster, name) => textResult(JSON.stringify(answers[name])) },
    workspaceFor: () => '/nowhere',
    usernameOf: () => null,
  })
  const names = () => blockNames({ conversation: 'conv-1', cluster: 'a.example' }, guid('a'), ['a', 'b', 'c'], true)
  expect(await names()).toBe('Hello, Text, Older block')
  delete answers.get_block_schema
  expect(await names()).toBe('Hello, Value default, Older block')
})
