import MiniSearch from 'minisearch'
import { count, needed, oneOf, records, text, texts } from '../arguments'
import { faultLines } from '../refusals'
import { defineTool } from '../tool'
import type { Cluster } from '../workshop'

interface Pin {
  id: string
  type: string
  [more: string]: unknown
}

interface BlockType {
  type: string
  group?: string
  text?: string
  info?: string
  in_pins?: Pin[]
  out_pins?: Pin[]
  deprecated?: boolean
  replace_with?: string
  [setting: string]: unknown
}

/** Fields by which the canvas draws a block or finds it. */
const DRAWING = /^(?:_meta|html|styling|attributes|base_group|name|aliases|keywords|exact_match|.*_pin_types?)$/
const LARGEST_CHECK = 200

/** The faults that the cluster finds in whole blocks, one line each. */
export async function faultsIn(cluster: Cluster, blocks: readonly object[]) {
  const errors: string[] = []
  const warnings: string[] = []
  for (let i = 0; i < blocks.length; i += LARGEST_CHECK) {
    const body = blocks.slice(i, i + LARGEST_CHECK) as { _meta?: { guid?: string } }[]
    const answer = await cluster.read<{
      results: { errors: object[] }[]
      graph_errors: object[]
      graph_warnings: object[]
    }>('POST', 'blueprintactions/validate', { body })
    const found = answer.results.map((result, index) => ({ ...result, guid: body[index]!._meta?.guid }))
    errors.push(...faultLines(found), ...faultLines(answer.graph_errors))
    warnings.push(...faultLines(answer.graph_warnings))
  }
  return { errors, warnings }
}

export const blockTypeTools = [
  defineTool({
    name: 'search_blocks',
    description: 'Finds block types by what they do. `get_block_schema` then tells their pins and settings.',
    args: {
      query: needed(text('What the block should do, in a few words.')),
      limit: count('How many at most; 15 when left out.'),
    },
    async run({ query, limit = 15 }, { cluster }) {
      const fields = ['type', 'group', 'text', 'info', 'deprecated', 'aliases', 'keywords']
      const all = await cluster.read<BlockType[]>('POST', 'blueprintactiontypes/search', {
        body: { fields, limit: -1 },
      })
      const index = new MiniSearch<BlockType>({
        idField: 'type',
        fields: ['type', 'text', 'info', 'aliases', 'keywords', 'group'],
        // "function_create_document" is found by each of its words.
        tokenize: (value) => value.split(/[^\p{L}\p{N}]+/u),
      })
      const byType = new Map(all.filter(({ type, deprecated }) => type && !deprecated).map((one) => [one.type, one]))
      index.addAll([...byType.values()])
      const found = index.search(query, { prefix: true, fuzzy: 0.2, boost: { text: 3, type: 2, aliases: 2 } })
      const types = found.slice(0, limit).map(({ id }) => {
        const { type, text: title, group, info } = byType.get(String(id))!
        return { type, title, group, ...(info && { info }) }
      })
      return { types }
    },
  }),
  defineTool({
    name: 'get_block_schema',
    description: 'Tells the pins and settings of one block type, or of several at once.',
    args: { type: text('A type, as `search_blocks` names it.'), types: texts('Several types.') },
    async run({ type, types = [] }, { cluster }) {
      const asked = [...(type ? [type] : []), ...types]
      const found = await cluster.read<BlockType[]>('POST', 'blueprintactiontypes/types', { body: { types: asked } })
      const schemas = found.map(({ in_pins = [], out_pins = [], ...schema }) => ({
        ...Object.fromEntries(Object.entries(schema).filter(([key]) => !DRAWING.test(key))),
        in_pins,
        out_pins,
      }))
      const unknown = asked.filter((one) => !found.some((schema) => schema.type === one))
      return { schemas, ...(unknown.length > 0 && { unknown }) }
    },
  }),
  defineTool({
    name: 'next_blocks',
    description: 'Tells which blocks usually stand at the other end of a pin on this cluster.',
    args: {
      type: needed(text('The type of the block that you have.')),
      method: oneOf(['in', 'out'], 'What comes in, or what goes on from it; "out" when left out.'),
      pin: text('Only at this pin.'),
    },
    async run({ type, method = 'out', pin }, { cluster }) {
      const query = { type, method, pin, limit: 10 }
      return { ...(await cluster.read<object>('GET', 'blueprintactions/knowledge/next-blocks', { query })) }
    },
  }),
  defineTool({
    name: 'validate_flow',
    description:
      'Checks blocks as the cluster would on a write, without writing them. Takes what `build_edit` answers.',
    args: { actions: needed(records('Whole blocks, each with its guid in `_meta.guid`.')) },
    async run({ actions }, { cluster }) {
      return faultsIn(cluster, actions)
    },
  }),
]
