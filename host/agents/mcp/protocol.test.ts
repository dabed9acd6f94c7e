import { expect, test } from 'vitest'
import { createProtocol } from './protocol'

const bare = createProtocol<string>({
  listTools: async () => 'no list',
  callTool: async (subject, name, args) => {
    if (name === 'broken') throw new Error(`no session for ${subject}`)
    return { content: [{ type: 'text', text: JSON.stringify([subject, name, args]) }] }
  },
  serverInfo: { name: 'kelm-studio', version: '1' },
})
const full = createProtocol<string>({
  listTools: () => Promise.reject(new Error('no tools')),
  callTool: () => Promise.reject('gone'),
  serverInfo: { name: 'kelm-studio', version: '1' },
  instructionsFor: (subject) => `on ${subject}`,
  knowledge: {
    list: () => [],
    read: (uri) => (uri === 'doc:a' ? { uri, mimeType: 'text/markdown', text: 'A' } : null),
  },
  prompts: {
    list: () => [{ name: 'tour', description: 'Looks around.' }],
    get: () => null,
    refusalFor: (name) => (name === 'login' ? 'nothing to log into' : null),
  },
})

const said = (text: string, isError?: true) => ({ content: [{ type: 'text', text }], ...(isError && { isError }) })
const error = (code: number, message: string) => ({ error: { code, message } })

test.each([
  [
    'a batch, whole',
    bare,
    [{ id: 1, method: 'ping' }],
    { id: null, ...error(-32600, 'expected a single JSON-RPC request object') },
  ],
  ['no object', bare, null, { id: null, ...error(-32600, 'expected a single JSON-RPC request object') }],
  ['a notification', bare, { method: 'notifications/initialized' }, null],
  ['a notification that names a tool', bare, { method: 'tools/call', params: { name: 'x' } }, null],
  ['a request without a method', bare, { id: 7 }, { id: 7, ...error(-32600, 'missing method') }],
  ['null for an id', bare, { id: null, method: 'ping' }, { id: null, result: {} }],
  [
    'a method of every object',
    bare,
    { id: 1, method: 'constructor' },
    { id: 1, ...error(-32601, 'unknown method: constructor') },
  ],
  ['tools that are no list', bare, { id: 1, method: 'tools/list' }, { id: 1, result: { tools: [] } }],
  ['tools that can not be listed', full, { id: 1, method: 'tools/list' }, { id: 1, ...error(-32603, 'no tools') }],
  [
    'a call without a name',
    bare,
    { id: 1, method: 'tools/call', params: { name: '' } },
    { id: 1, ...error(-32602, 'tools/call needs a tool name') },
  ],
  [
    'a call without arguments',
    bare,
    { id: 1, method: 'tools/call', params: { name: 'x', arguments: null } },
    { id: 1, result: said('["a.test","x",{}]') },
  ],
  [
    'a tool that fails, for the model to read',
    bare,
    { id: 1, method: 'tools/call', params: { name: 'broken' } },
    { id: 1, result: said('no session for a.test', true) },
  ],
  [
    'resources where there are none',
    bare,
    { id: 1, method: 'resources/list' },
    { id: 1, ...error(-32601, 'unknown method: resources/list') },
  ],
  [
    'a resource',
    full,
    { id: 1, method: 'resources/read', params: { uri: 'doc:a' } },
    { id: 1, result: { contents: [{ uri: 'doc:a', mimeType: 'text/markdown', text: 'A' }] } },
  ],
  [
    'an unknown resource',
    full,
    { id: 1, method: 'resources/read', params: { uri: 'doc:b' } },
    { id: 1, ...error(-32602, 'no such resource: doc:b') },
  ],
  [
    'a refused prompt',
    full,
    { id: 1, method: 'prompts/get', params: { name: 'login' } },
    { id: 1, ...error(-32602, 'nothing to log into') },
  ],
  [
    'an unknown prompt',
    full,
    { id: 1, method: 'prompts/get', params: { name: 'x' } },
    { id: 1, ...error(-32602, 'no such prompt: x') },
  ],
])('%s', async (_, { handle }, message, reply) => {
  expect(await handle('a.test', message)).toEqual(reply && { jsonrpc: '2.0', ...reply })
})

test.each([
  ['2024-11-05', '2024-11-05'],
  ['2099-01-01', '2025-11-25'],
  [undefined, '2025-11-25'],
])('a client that asks for %s is spoken to in %s', async (protocolVersion, spoken) => {
  const message = { id: 1, method: 'initialize', params: { protocolVersion } }
  const [one, other] = await Promise.all([bare.handle('a.test', message), full.handle('a.test', message)])
  expect([one, other]).toMatchObject([
    { result: { protocolVersion: spoken, capabilities: { tools: {} }, instructions: '' } },
    { result: { capabilities: { tools: {}, resources: {}, prompts: {} }, instructions: 'on a.test' } },
  ])
  expect(one).not.toHaveProperty('result.capabilities.prompts')
})
