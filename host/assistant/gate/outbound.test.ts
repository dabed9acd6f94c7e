import { expect, test } from 'vitest'
import { canReachOutside, graphTypes, outsideBlocks, reachesOutside, reshapesTheGraph, startsOf } from './outbound'

test.each([
  ['function_download_file', true],
  ['function_zpl_print', true],
  ['function_get_documents', false],
  ['function_search_all', false],
  ['function_set_timeout', true],
  ['function', true],
  ['condition_validate_email', false],
  ['STORAGE_find', false],
  ['storage_email_event', true],
  ['user_find', false],
  ['function_user_signin_passwordless', true],
  ['homeassist_switch', true],
  ['state_backend_request', true],
  ['', true],
  [null, true],
])('whether a block of type %s reaches outside: %s', (type, expected) => {
  expect(reachesOutside(type)).toBe(expected)
})

const block = (guid: string, type: string, fields = {}) => ({ _meta: { guid }, type, ...fields })
const runs = (guid: unknown) => ({ _meta: { guid } })
test.each([
  ['a call within the graph counts as what it calls', { function: runs('b') }, []],
  ['a call without a function', {}, ['function_custom_execute']],
  ['a call elsewhere', { function: runs('z') }, ['calls_elsewhere_function_custom_execute']],
  ['a staged call elsewhere', { unsaved: { modal: runs('z') } }, ['calls_elsewhere_function_custom_execute']],
  ['a function picked while it runs', { inpinfunction: false }, ['calls_elsewhere_function_custom_execute']],
  ['no function', { function: false }, ['function_custom_execute']],
  ['a wire elsewhere', { out_pins: [{ action_guid: 'z' }] }, ['calls_elsewhere_function_custom_execute']],
  ['free pins', { function: runs('b'), out_pins: [{ action_guid: '' }, {}] }, []],
  ['odd pins', { in_pins: 'x' }, ['calls_elsewhere_function_custom_execute']],
])('what a test may run: %s', (_, fields, expected) => {
  const types = graphTypes([block('a', 'function_custom_execute', fields), block('b', 'math_add')])
  expect(types).toEqual([...expected, 'math_add'])
  expect(canReachOutside(types)).toBe(expected.length > 0)
})

test('a graph that nobody has read in full can reach outside', () => {
  const graph = [block('a', 'math_add')]
  expect(graphTypes(graph, startsOf({ actionGuids: ['a'] }))).toEqual(['math_add'])
  expect([graphTypes(graph, startsOf({ actionGuids: 'a' })), graphTypes(graph, ['b']), graphTypes(null)]).toEqual([
    null,
    null,
    null,
  ])
  expect([canReachOutside(null), canReachOutside([]), canReachOutside(graphTypes([7]))]).toEqual([true, false, true])
  expect(outsideBlocks(['sms_send', 'math_add', 'sms_send'])).toEqual(['sms_send'])
  expect(reshapesTheGraph({ body: { a: 1 }, cases: [7, { body: { blueprint_guid: 1, load_guids: null } }] })).toMatch(
    /`load_guids` cannot be part/,
  )
  expect(reshapesTheGraph({ body: { a: 1 } })).toBeNull()
})
