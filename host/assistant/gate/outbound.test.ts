import { expect, test } from 'vitest'
import { COMPONENT_TYPES } from '../../../packages/dev-cluster/seed/blueprints/component-types'
import { LOGIC_TYPES } from '../../../packages/dev-cluster/seed/blueprints/types'
import {
  canReachOutside,
  graphTypes,
  outsideBlocks,
  publishedBlocks,
  reachesOutside,
  reshapesTheGraph,
  startsOf,
} from './outbound'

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
  // Beside blocks that stay inside.
  ['email_send', true],
  ['function_log_remote', true],
  ['geo_point_from_address', true],
  ['group_message', true],
  ['inpinfunction_request', true],
  ['web_request', true],
  ['', true],
  [null, true],
])('whether a block of type %s reaches outside: %s', (type, expected) => {
  expect(reachesOutside(type)).toBe(expected)
})

test('of the blocks that a cluster has, only those that send, print, move things, have to do with mail or run what nobody can follow reach outside', () => {
  const types = [...LOGIC_TYPES, ...COMPONENT_TYPES].map(({ type }) => type)
  expect(outsideBlocks(types)).toEqual([
    'function_custom_execute',
    'function_custom_execute_from_trigger',
    'function_parallel',
    'inpinfunction_select',
    'inpinfunction_select_scoped',
    'execute_function_use_reference',
    'email_event',
    'function_http_request',
    'function_email',
    'function_email_postmark',
    'function_email_queue_postmark',
    'relaymailconnection_send_email',
    'zebraconnection_print_label',
    'carrierconnection_create_label',
    'function_apple_open_connection',
    'function_kelm_open_connection',
    'homeassistconnection_set_device',
    'homeassistconnection_overview',
    'homeassistconnection_switch_light',
    'dobotconnection_move_joint',
  ])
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

test('blocks that run several functions, or hand one on, count as what they name', () => {
  const both = { selected_functions: [runs('b'), runs('c')] }
  const rest = [block('b', 'math_add'), block('c', 'function_email')]
  expect(graphTypes([block('a', 'function_parallel', both), ...rest])).toEqual(['math_add', 'function_email'])
  expect(graphTypes([block('a', 'inpinfunction_select', { function: runs('z') })])).toEqual([
    'calls_elsewhere_inpinfunction_select',
  ])
})

const pin = (action_guid: string, out_id: string, in_id = 'execute_function') => ({ action_guid, out_id, in_id })
test.each<[string, object, object, boolean]>([
  ['by a block that names it', { out_pins: [pin('name', 'execute_function')] }, {}, false],
  ['by one that names one elsewhere', { out_pins: [pin('name', 'execute_function')] }, { function: runs('z') }, true],
  ['as a constant', { in_pins: [{ in_id: 'execute_function', value: { guid: 'z' } }] }, {}, true],
  ['from the body of a test', { in_pins: [pin('start', 'fn')] }, {}, true],
  ['as what a function has returned', { in_pins: [pin('name', 'returned')] }, {}, true],
  ['not at all', { in_pins: [{ in_id: 'execute_function', value: '' }, pin('start', 'list', 'array')] }, {}, false],
])('a loop that is handed its function %s', (_, loop, name, expected) => {
  const blocks = [
    block('loop', 'function_foreach', loop),
    block('name', 'function_custom_execute_from_trigger', {
      function: runs('start'),
      in_pins: [pin('loop', 'execute_function')],
      ...name,
    }),
    block('start', 'trigger_custom_function'),
  ]
  expect(outsideBlocks(graphTypes(blocks)).length > 0).toBe(expected)
})

test('every pin of a cluster’s blocks that takes a function is known, whatever its wire says it is', () => {
  const open = [...LOGIC_TYPES, ...COMPONENT_TYPES].flatMap(({ type, in_pins, out_pins }) => {
    const ins = in_pins.map((one) => ({ ...one, wire: { in_pins: [pin('start', 'fn', one.id)] } }))
    const outs = out_pins.map((one) => ({ ...one, wire: { out_pins: [pin('start', one.id, 'fn')] } }))
    const taking = [...ins, ...outs].filter((one) => /^(execute_function|inpinfunction)$/.test(one.type))
    const quiet = taking.filter(({ wire }) => {
      const types = graphTypes([block('a', type, wire), block('start', 'trigger_custom_function')])
      return !outsideBlocks(types).length
    })
    return quiet.map(({ id }) => `${type}.${id}`)
  })
  // These hand on what they name, and run nothing that comes to them.
  expect(open).toEqual(['inpinfunction_redirect_page.inpinfunction', 'inpinfunction_select_modal.inpinfunction'])
})

test('a run for real takes the blocks without what is staged on them', () => {
  const rows = [
    block('a', 'function_email', { unsaved: { type: 'function_email', is_removed: true, function: runs('z') } }),
    block('b', 'sms_send', { unsaved: { type: 'sms_send', is_created: true } }),
    block('c', 'math_add'),
    7,
  ]
  expect(graphTypes(publishedBlocks(rows))).toEqual(['function_email', 'math_add', null])
})

test('a graph that nobody has read in full can reach outside', () => {
  const graph = [block('a', 'math_add')]
  expect(graphTypes(graph, startsOf({ actionGuids: ['a'] }))).toEqual(['math_add'])
  expect([graphTypes(graph, startsOf({ actionGuids: 'a' })), graphTypes(graph, ['b']), graphTypes(null)]).toEqual([
    null,
    null,
    null,
  ])
  expect([null, [], graphTypes([7])].map(canReachOutside)).toEqual([true, false, true])
  expect(outsideBlocks(['sms_send', 'math_add', 'sms_send'])).toEqual(['sms_send'])
  expect(reshapesTheGraph({ body: { a: 1 }, cases: [7, { body: { blueprint_guid: 1, load_guids: null } }] })).toMatch(
    /`load_guids` cannot be part/,
  )
  expect(reshapesTheGraph({ body: { a: 1 } })).toBeNull()
})
