import { exists, kw, oneOf, picker, testBodies, words } from './body-cases'

/** The search that a data table sends. */
function table(must: object[], more: object = {}, mustNot?: object[]) {
  const sort = { '_meta.created': ['desc'] }
  const bool = mustNot ? { must, must_not: mustNot } : { must }
  return { request_cache: true, sort, bool, include_removed: false, limit: 100, offset: 0, include_hits: true, ...more }
}

function freeText(text: string, fields: string[]) {
  const begun = { default_operator: 'and', analyze_wildcard: true }
  return { bool: { should: [kw('_meta.guid', text, 3), words(`${text}*`, fields, begun)], minimum_should_match: 1 } }
}

testBodies({
  'a table, by free text': {
    records: {
      a: { title: 'Order intake' },
      b: { title: 'Stock' },
      orderly: { title: 'Mail' },
      c: { title: 'Orders' },
    },
    body: table([freeText('order', ['title^5'])], { sort: { title: ['asc'] } }),
    finds: ['a', 'c'],
  },
  'a table, by guid': {
    records: { a1: { title: 'x' }, b2: { title: 'y' } },
    body: table([freeText('b2', ['title'])]),
    finds: ['b2'],
  },
  'a table, by its filters': {
    records: {
      hit: { method: 'POST', status: 404, uri: '/Orders/1', tags: [{ name: 'shop' }] },
      otherMethod: { method: 'GET', status: 404, uri: '/orders/1', tags: [{ name: 'shop' }] },
      excluded: { method: 'POST', status: 500, uri: '/orders/1', tags: [{ name: 'shop' }] },
      otherUri: { method: 'POST', status: 404, uri: '/stock/1', tags: [{ name: 'shop' }] },
      noTag: { method: 'POST', status: 404, uri: '/orders/1' },
    },
    body: table(
      [
        {
          bool: {
            should: [{ term: { 'method.keyword': { value: 'post', case_insensitive: true } } }],
            minimum_should_match: 1,
          },
        },
        { range: { status: { gte: 400 } } },
        { wildcard: { uri: { value: '*order*', case_insensitive: true } } },
        { term: { 'tags.name': 'shop' } },
      ],
      {},
      [{ term: { status: '500' } }],
    ),
    finds: ['hit'],
  },
  'block types by name': {
    records: { a: { type: 'storage' }, b: { type: 'storage_event' } },
    body: { bool: { must: [oneOf('type', ['storage'])] }, fields: ['type'], limit: 5000 },
    finds: ['a'],
  },
  'block types in the picker': {
    records: {
      fuzzy: { name: 'Store', type: 'store', out_pin_types: ['value'], required_parent_elements: ['none'] },
      exact: {
        name: 'Storage',
        type: 'storage',
        out_pin_types: ['value'],
        first_out_pin_type: 'value',
        required_parent_elements: ['none'],
      },
      old: {
        name: 'Storage',
        type: 'storage_old',
        deprecated: true,
        out_pin_types: ['value'],
        required_parent_elements: ['none'],
      },
      component: {
        name: 'Storage',
        type: 'component_storage',
        out_pin_types: ['value'],
        required_parent_elements: ['none'],
      },
      otherTemplate: {
        name: 'Storage',
        type: 'x',
        out_pin_types: ['value'],
        required_parent_elements: ['none'],
        template_guid: 't9',
      },
      otherPins: { name: 'Storage', type: 'y', out_pin_types: ['flow'], required_parent_elements: ['none'] },
      otherParent: { name: 'Storage', type: 'z', out_pin_types: ['value'], required_parent_elements: ['table'] },
    },
    body: {
      limit: 10,
      constant_score: true,
      bool: {
        should: [kw('group', 'storagf', 1), kw('first_out_pin_type', 'value', 10)],
        must_not: [{ term: { deprecated: true } }, { prefix: { 'type.keyword': 'component_' } }],
        must: [
          {
            bool: {
              minimum_should_match: 1,
              should: [
                {
                  multi_match: {
                    query: 'storagf',
                    fields: ['name^5', 'type^4'],
                    type: 'best_fields',
                    fuzziness: 'AUTO',
                    boost: 2,
                  },
                },
                { multi_match: { query: 'storagf', fields: ['name', 'type'], type: 'phrase', boost: 5 } },
                { multi_match: { query: 'sto', fields: ['name', 'type'], type: 'phrase_prefix', boost: 3 } },
              ],
            },
          },
          {
            bool: {
              should: [kw('required_parent_elements', 'none', 0), kw('required_parent_elements', 'page', 0)],
              minimum_should_match: 1,
            },
          },
          {
            bool: {
              should: [oneOf('template_guid', ['t1']), { bool: { must_not: [exists('template_guid')] } }],
              minimum_should_match: 1,
            },
          },
          oneOf('out_pin_types', ['value', 'any_type']),
        ],
      },
    },
    finds: ['exact', 'fuzzy'],
  },
  'flow block types': {
    records: {
      a: { type: 'a', first_in_pin_type: 'flow' },
      b: { type: 'b', first_in_pin_type: 'value' },
      c: { first_in_pin_type: 'flow' },
    },
    body: {
      limit: 4999,
      bool: {
        minimum_should_match: 1,
        filter: [exists('type')],
        should: [kw('first_out_pin_type', 'flow'), kw('first_in_pin_type', 'flow')],
      },
    },
    finds: ['a'],
  },
  'titles of blueprints, in the short form': {
    records: { b1: { title: 'Order intake' }, b2: { title: 'Stock' }, b3: { title: 'Mail' } },
    body: { fields: ['title'], term: { '_meta.guid': ['b3', 'b1'] }, request_cache: true, limit: -1 },
    finds: ['b1', 'b3'],
  },
  'blueprints by a part of their title': {
    records: { a: { title: 'Order intake' }, b: { title: 'Intake of orders' } },
    body: {
      limit: 8,
      fields: ['title', '_meta'],
      bool: { must: [{ query_string: { query: '*der in*', fields: ['title'] } }] },
    },
    finds: ['a'],
  },
  'removed blueprints': {
    records: { living: { in_trash: false }, gone: { in_trash: true, _meta: { removed: 5 } } },
    body: table([{ range: { '_meta.removed': { gt: 0 } } }, { term: { in_trash: { value: true } } }], {
      include_removed: true,
    }),
    finds: ['gone'],
  },
  'the newest saves of a block': {
    records: {
      old: { action_guids: ['x', 'a'], _meta: { created: 1 } },
      new: { noticeable_changes: [{ action_guid: 'a' }], _meta: { created: 2 } },
      other: { action_guids: ['x'] },
    },
    body: {
      limit: 100,
      sort: { '_meta.created': 'desc' },
      bool: { minimum_should_match: 1, should: [kw('action_guids', 'a'), kw('noticeable_changes.action_guid', 'a')] },
    },
    finds: ['new', 'old'],
  },
  'who worked in blueprints lately': {
    records: {
      a: { blueprints: [{ title: 'x' }], _meta: { updated: 9 } },
      b: { blueprints: [] },
      c: { blueprints: [{ title: 'x' }], _meta: { updated: 1 } },
    },
    body: { bool: { must: [exists('blueprints.title'), { range: { '_meta.updated': { gte: 5 } } }] } },
    finds: ['a'],
  },
  'fields of a type, for a query block': {
    records: {
      a: { field: 'lines', type: 'array', type_subtype: 'object' },
      b: { field: 'vat', type: 'object' },
      c: { field: 'no', type: 'text' },
    },
    body: {
      ...picker('', ['field'], {
        must: [
          {
            bool: {
              minimum_should_match: 1,
              should: [{ terms: { type: ['object'] } }, { terms: { type_subtype: ['object'] } }],
            },
          },
        ],
      }),
      sort: { 'field.keyword': 'asc' },
    },
    finds: ['a', 'b'],
  },
  'settings by label': {
    records: {
      a: { label: 'timezone', simulating: false },
      twin: { label: 'timezone', simulating: true },
      b: { label: 'x', simulating: false },
    },
    body: { limit: 1, bool: { must: [oneOf('label', ['timezone']), { term: { simulating: { value: false } } }] } },
    finds: ['a'],
  },
  'storages to choose from': {
    records: {
      often: { name: 'orders', cache_hit_count: 9 },
      b: { name: 'stock', cache_hit_count: 1 },
      a: { name: 'Labels', cache_hit_count: 1, options: { system: false } },
      system: { name: 'sessions', options: { system: true } },
    },
    body: {
      bool: {
        must: [{ bool: picker('', ['name']).bool }],
        must_not: [{ term: { 'options.system': { value: true } } }],
      },
      sort: { cache_hit_count: 'asc', 'name.keyword': 'asc' },
    },
    finds: ['a', 'b', 'often'],
  },
  'documents among the assets': {
    records: {
      pdf: { type: 'application/pdf' },
      doc: { type: 'application/vnd.ms-document.x' },
      csv: { type: 'text/csv' },
      png: { type: 'image/png' },
    },
    body: {
      include_hits: true,
      limit: 100,
      sort: { '_meta.updated': 'desc' },
      bool: {
        must: [
          words('text/* OR application/pdf OR application/*document*', ['type'], {
            default_operator: 'or',
            analyze_wildcard: true,
          }),
        ],
        must_not: [],
      },
    },
    finds: ['pdf', 'doc', 'csv'],
  },
  'public images of an asset search': {
    records: {
      a: { directory: '/public/media', type: 'image/png', name: 'logo.png' },
      b: { directory: '/private', type: 'image/png', name: 'logo.png' },
      c: { directory: '/public/media', type: 'text/css', name: 'logo.css' },
    },
    body: {
      bool: {
        minimum_should_match: 1,
        should: [words('log*', ['directory', 'name', 'type'])],
        must: [words('public*', ['directory']), words('image/*', ['type'])],
      },
    },
    finds: ['a'],
  },
  'requests from a city': {
    records: {
      a: { ip_country: 'NL', ip_city: 'Delft' },
      b: { ip_country: 'NL', ip_city: 'Breda' },
      c: { ip_country: 'DE', ip_city: 'Delft' },
    },
    body: {
      limit: 5000,
      sort: { '_meta.created': ['desc'] },
      include_hits: false,
      include_removed: false,
      bool: {
        must: [
          { range: { '_meta.created': { gte: 0, lte: 100 } } },
          { term: { ip_country: 'nl' } },
          { term: { ip_city: 'Delft' } },
        ],
      },
    },
    finds: ['a'],
  },
  'users by a part of their name, exact ones first': {
    records: {
      begun: { username: 'inesta' },
      exact: { username: 'ines' },
      mail: { email: 'x@INES.example' },
      other: { username: 'otto' },
    },
    body: {
      limit: 20,
      bool: {
        minimum_should_match: 1,
        should: [
          ...['username', 'email'].map((field) => ({
            wildcard: { [field]: { value: '*ines*', case_insensitive: true } },
          })),
          kw('username', 'ines', 3),
        ],
      },
    },
    finds: ['exact', 'begun', 'mail'],
  },
  'the users seen last': {
    records: {
      never: {},
      early: { last_activity: 1 },
      late: { last_activity: 2 },
      gone: { last_activity: 3, _meta: { removed: 4 } },
    },
    body: { bool: { must: [] }, sort: { last_activity: 'DESC' }, limit: 8 },
    finds: ['late', 'early', 'never'],
  },
  'jobs of the queue': {
    records: {
      late: { state: 'failed', run_on: 9 },
      early: { state: 'failed', run_on: 3 },
      done: { state: 'executed', run_on: 1 },
    },
    body: table([oneOf('state', ['failed', 'retry']), { range: { '_meta.created': { gte: 0 } } }], {
      sort: { run_on: ['asc'] },
    }),
    finds: ['early', 'late'],
  },
  'running threads': {
    records: { a: { state: 'running' }, b: { state: 'ended' } },
    body: { sort: { '_meta.updated': 'DESC' }, term: { state: 'running' } },
    finds: ['a'],
  },
  'tags by name': {
    records: { a: { name: 'Mail' }, b: { name: 'stock' }, c: { name: 'Mailing' } },
    body: { sort: { 'name.keyword': 'desc' }, bool: { must: [words('mail*', ['name'])] }, limit: 50 },
    finds: ['c', 'a'],
  },
  'tags, nothing typed': {
    records: { a: { name: 'Mail' }, b: { name: 'stock' }, gone: { name: 'old', _meta: { removed: 1 } } },
    body: { sort: { 'name.keyword': 'desc' }, bool: { must: [null, {}] }, limit: 50 },
    finds: ['b', 'a'],
  },
  'a component by its identifier': {
    records: { a: { component_identifier: 'c-1' }, b: { component_identifier: 'c-2' } },
    body: { bool: { filter: [kw('component_identifier', 'c-1')] } },
    finds: ['a'],
  },
  'whatever there is': {
    records: { a: {}, gone: { _meta: { removed: 1 } } },
    body: { disable_cache: true, match_all: {}, limit: 500 },
    finds: ['a'],
  },
})
