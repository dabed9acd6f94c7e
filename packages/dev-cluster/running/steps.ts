import { Fault, Way, type FunctionValue, type Outputs, type Step, type StepView } from './block'
import { conditionOf, listOf, numberOf, objectOf, textOf } from './convert'
import { samplesOf } from './samples'
import { functionOf } from './values'

const storageOf = ({ read, unit }: StepView): string => {
  const name = read('storage') ?? listOf(unit.fields.storages)[0]
  if (!name) throw new Fault('No storage is chosen.')
  return String(name)
}

/** In simulation a document is only made up. */
function keep(block: StepView, fields: Record<string, unknown>): Outputs {
  const { documents, live, did } = block.world
  const object = documents.draft(storageOf(block), fields)
  if (live) documents.store(object, block.unit.blueprint)
  did('stored')
  return { object }
}

const found = (object: unknown): Way => new Way([object ? 'found' : 'not_found'], { object: object ?? null })

const getDocument: Step = (block) => found(block.world.documents.find(storageOf(block), textOf(block.read('guid'))))

/** Nothing leaves this machine; the block answers as if it had. */
const outside: Step = ({ unit, world }) => {
  world.did('sent')
  return samplesOf(unit, world)
}

/** Calls the function at `execute_function` for every entry, one after the other, and gives what each returned. */
async function* calls({ read, call }: StepView, pins: (item: unknown, index: number) => Outputs) {
  const called = read('execute_function') as FunctionValue | undefined
  if (!called) throw new Fault('There is no function to run.')
  for (const [index, item] of listOf(read('array')).entries()) yield await call(called, pins(item, index), item)
}

/** Blocks in the flow, by type. */
export const STEPS: Record<string, Step> = {
  elseif({ read, unit }) {
    const cases = [...unit.inputs.keys()].filter((pin) => pin.startsWith('condition')).toSorted()
    const first = cases.find((pin) => conditionOf(read(pin)))
    const [, suffix = ''] = /^condition(_extended_\d+)?/.exec(first ?? '') ?? []
    return new Way(first === undefined ? [] : [`flow${suffix}`])
  },
  switch({ read, unit }) {
    const value = textOf(read('value'))
    return new Way(listOf(unit.fields.options).includes(value) ? [`flow_${value}`, 'matched'] : ['default'])
  },

  function_custom_execute: (block) => block.call(functionOf(block), {}),
  async function_parallel({ unit, inputs, call }) {
    const chosen = listOf(unit.fields.selected_functions).filter(Boolean) as { _meta: { guid: string } }[]
    const results: Record<string, unknown> = {}
    for (const [i, { _meta }] of chosen.entries()) {
      // Each function's pins carry the number of its slot.
      const slot = `f${i + 1}_`
      const own = Object.entries(inputs()).filter(([pin]) => pin.startsWith(slot))
      const given = Object.fromEntries(own.map(([pin, value]) => [pin.slice(slot.length), value]))
      results[`result_${i + 1}`] = Object.values(await call({ guid: _meta.guid, given }, {}))[0] ?? null
    }
    return results
  },
  function_return: ({ inputs, end }) => end(inputs()),
  function_return_alias_number: ({ inputs, end }) => end(inputs()),
  uicomponent_foreach_return: ({ inputs, end }) => end(inputs()),

  async function_foreach(block) {
    for await (const _ of calls(block, (item, index) => ({ item, index })));
  },
  async function_reduce(block) {
    let accumulator: unknown = null
    for await (const returned of calls(block, (item, index) => ({ accumulator, item, index }))) {
      accumulator = returned.accumulator ?? Object.values(returned)[0] ?? null
    }
    return { value: accumulator }
  },
  async uicomponent_foreach(block) {
    const uicomponent: unknown[] = []
    for await (const returned of calls(block, (item, index) => ({ item, index }))) {
      uicomponent.push(returned.uicomponent ?? null)
    }
    return { uicomponent }
  },

  function_log({ read, unit, world }) {
    const label = textOf(read('label') ?? unit.fields.label)
    const value = read('value') ?? null
    world.log(unit.blueprint, label ? { [label]: value } : value)
  },
  async function_wait({ read, turns, world }) {
    if (world.live) await turns.pause(1000 * (numberOf(read('seconds')) ?? 0))
  },

  function_create_document: (block) => keep(block, { ...objectOf(block.read('object')), _meta: undefined }),
  function_update_document: (block) => keep(block, objectOf(block.read('object'))),
  function_search_documents(block) {
    const sort = { '_meta.created': block.read('order') === 'asc' ? 'asc' : 'desc' }
    const limit = numberOf(block.read('limit')) ?? 100
    const must = [block.read('query') ?? {}]
    return { array: block.world.documents.search(storageOf(block), { bool: { must }, limit, sort }) }
  },
  function_search(block) {
    const must = [block.read('query') ?? {}]
    const rows = block.world.documents.search(storageOf(block), { bool: { must }, limit: 1 }) as unknown[]
    return found(rows[0])
  },
  function_get_document: getDocument,
  function_document_get: getDocument,
  function_remove_document(block) {
    const { documents, live, did } = block.world
    const document = documents.find(storageOf(block), textOf(block.read('guid')))
    if (document && live) documents.remove(document, block.unit.blueprint)
    if (document) did('removed')
  },

  httpconnection_respond({ read, world }) {
    world.respond(numberOf(read('status')) ?? 200)
  },
  function_http_request(block) {
    const url = textOf(block.read('url'))
    if (!/^https?:\/\/\S+$/.test(url)) throw new Fault(`"${url}" is no address of a web service.`)
    const { documents, did } = block.world
    did('sent')
    const sent = block.read('object')
    if (sent) return { object: { ok: true, received: sent }, status: 200 }
    // The one service that is sent nothing is the supplier's, which answers with its stock list.
    const lines = documents
      .all('stock')
      .slice(0, 50)
      .map(({ sku, stock }) => ({ sku, stock }))
    return { object: { lines }, status: 200 }
  },
  function_email: outside,
  function_email_postmark: outside,
  zebraconnection_print_label: outside,
  carrierconnection_create_label: outside,
}
