import { count, guid, needed, oneOf, text, whole } from '../arguments'
import { readBlueprint, readRows, type Blueprint } from '../cluster/blocks'
import { defineTool } from '../tool'
import type { Workshop } from '../workshop'

const LIMIT = 'How many at most; 20 when left out.'
const CATEGORIES = ['function', 'page', 'modal', 'api', 'storage_event', 'scheduled', 'unknown'] as const

async function listed({ cluster, cache }: Workshop, body: object, { limit = 20, offset: from = 0 } = {}) {
  const { hits, results } = await cluster.read<{ hits: number; results: Blueprint[] }>('POST', 'blueprints/search', {
    body: { ...body, limit, offset: from, include_hits: true },
  })
  const digests = await cache.digests(results.map(({ _meta }) => _meta.guid))
  const blueprints = results.map(({ _meta, title, active }) => ({
    guid: _meta.guid,
    title,
    category: digests.get(_meta.guid)?.category ?? 'unknown',
    updated: Math.max(_meta.updated, digests.get(_meta.guid)?.updated ?? 0),
    active,
  }))
  return { blueprints, total: hits }
}

export const findTools = [
  defineTool({
    name: 'list_blueprints',
    description: 'Lists the blueprints of the cluster, those changed last first. `updated` is in unix seconds.',
    args: { limit: count(LIMIT), offset: whole('How many to pass over.') },
    run: (args, workshop) => listed(workshop, { sort: { '_meta.updated': 'desc' } }, args),
  }),
  defineTool({
    name: 'search_blueprints',
    description: 'Finds blueprints by their title. To find them by what they do, use `search_flows`.',
    args: { query: needed(text('Words of the title, or its beginning.')), limit: count(LIMIT) },
    run({ query, limit }, workshop) {
      const words = { fields: ['title'], default_operator: 'and' }
      const should = [
        { simple_query_string: { ...words, query, boost: 2 } },
        { simple_query_string: { ...words, query: `${query}*`, analyze_wildcard: true } },
      ]
      return listed(workshop, { bool: { minimum_should_match: 1, should } }, { limit })
    },
  }),
  defineTool({
    name: 'get_blueprint',
    description: "Reads a blueprint's own record: title, whether it is active, tags, addresses, storages, authors.",
    args: { guid: needed(guid('The blueprint.')) },
    run: async ({ guid: blueprint }, { cluster }) => ({
      ...(await cluster.read<Blueprint>('GET', `blueprints/${blueprint}`)),
    }),
  }),
  defineTool({
    name: 'get_blueprint_actions',
    description:
      'Reads all blocks of a blueprint raw, with the unsaved work on them. Large: `get_flow` tells the same in words.',
    args: { guid: needed(guid('The blueprint.')) },
    async run({ guid: blueprint }, { cluster, memory }) {
      const actions = await readRows(cluster, blueprint)
      // An answer without blocks has to come from a blueprint without blocks, not from a wrong guid.
      if (actions.length === 0) await readBlueprint(cluster, blueprint)
      memory.look(blueprint)
      return { actions, total: actions.length }
    },
  }),
  defineTool({
    name: 'search_flows',
    description:
      'Finds flows by what they do: words of their titles, addresses, functions, storages, labels and texts. The place to start. `why` says what matched.',
    args: {
      query: needed(text('What the flow is about, in a few words.')),
      category: oneOf(CATEGORIES, 'Only flows that start so.'),
      limit: count('How many at most; 10 when left out.'),
    },
    async run({ query, category, limit = 10 }, { cache }) {
      const flows = await cache.search(query, { category, limit })
      if (flows.length > 0) return { flows }
      const { size } = await cache.digests()
      if (size > 0) {
        const note = `Searched were the ${size} blueprints of which the studio has a copy. \`search_blueprints\` knows all titles.`
        return { flows, note }
      }
      return { flows, note: 'The studio has no copies of this cluster yet. Use `search_blueprints` for now.' }
    },
  }),
]
