import { exists, kw, oneOf, picker, testBodies, words } from './body-cases'

const CANVAS_FIELDS = ['text^10', 'name^10', 'group^5', 'bp_fields.field^5', 'event^5', 'custom_pins.name^5', 'type^0']
const bp = 'blueprint_guid'

testBodies({
  'blocks of a blueprint': {
    records: { a: { [bp]: 'b1' }, gone: { [bp]: 'b1', _meta: { removed: 9 } }, other: { [bp]: 'b2' } },
    body: { include_removed: true, term: { [bp]: 'b1' }, limit: 5000 },
    finds: ['a', 'gone'],
  },
  'blocks of a large blueprint': {
    records: {
      z: { [bp]: 'b1', event: 'z' },
      none: { [bp]: 'b1' },
      a: { [bp]: 'b1', event: 'A' },
      other: { [bp]: 'b2' },
    },
    body: { include_removed: true, term: { [bp]: 'b1' }, scroll: 1, sort: { 'event.keyword': 'ASC' } },
    finds: ['a', 'z', 'none'],
  },
  'blocks changed since': {
    records: {
      old: { _meta: { updated: 90 } },
      at: { _meta: { updated: 100 } },
      late: { _meta: { updated: 110, removed: 110 } },
    },
    body: {
      limit: 5000,
      include_hits: true,
      include_removed: true,
      sort: { '_meta.updated': 'DESC' },
      bool: { must: [{ range: { '_meta.updated': { gte: 100 } } }] },
    },
    finds: ['late', 'at'],
  },
  'callers of a function': {
    records: {
      a: { function: { event: 'ship' }, type: 'function_custom_execute' },
      b: { function: { event: 'Ship' }, type: 'function_custom_execute' },
      c: { function: { event: 'ship' }, type: 'function_reduce' },
    },
    body: { bool: { must: [kw('function.event', 'ship'), kw('type', 'function_custom_execute')] } },
    finds: ['a'],
  },
  'functions to choose from, those of the blueprint first': {
    records: {
      public: { type: 'trigger_function', name: 'Ship order', [bp]: 'b2', is_public: true },
      private: { type: 'trigger_function', name: 'Ship order', [bp]: 'b2', is_public: false },
      own: { type: 'trigger_function', name: 'Ship order', [bp]: 'b1' },
      draft: { type: 'trigger_function', unsaved: { event: 'shipment' }, [bp]: 'b1' },
      otherType: { type: 'storage', name: 'Ship order', [bp]: 'b1' },
    },
    body: picker(
      'ship',
      ['name', 'event', 'unsaved.event', bp, 'custom_out_pins'],
      {
        must: [
          oneOf('type', ['trigger_function', 'trigger_custom_function']),
          {
            bool: {
              minimum_should_match: 1,
              should: [kw(bp, 'b1', 3), { term: { is_public: { value: true, boost: 0 } } }],
            },
          },
        ],
      },
      50,
    ),
    finds: ['own', 'draft', 'public'],
  },
  'blocks that use a function': {
    records: {
      second: { function: { _meta: { guid: 'f' } }, _meta: { created: 2 } },
      first: { function: { _meta: { guid: 'f' } }, _meta: { created: 1 } },
      other: { function: { _meta: { guid: 'g' } } },
    },
    body: {
      limit: -1,
      request_cache: true,
      fields: [bp, 'in_pins', 'type'],
      sort: { '_meta.created.keyword': 'ASC' },
      bool: { must: [kw('function._meta.guid', 'f')] },
    },
    finds: ['first', 'second'],
  },
  'other blocks that use an endpoint': {
    records: { self: { api: { action_guid: 'self' } }, user: { api: { action_guid: 'self' } }, other: { api: {} } },
    body: { bool: { must: [kw('api.action_guid', 'self')], must_not: [kw('_meta.guid', 'self')] } },
    finds: ['user'],
  },
  'outlets, the own blueprint first': {
    records: {
      other: { outlet: 'main', [bp]: 'b2' },
      own: { unsaved: { outlet: 'main' }, [bp]: 'b1' },
      none: { name: 'main', [bp]: 'b1' },
      empty: { outlet: '', [bp]: 'b1' },
    },
    body: picker('', ['outlet', 'sub_outlets', 'unsaved.outlet'], {
      must: [
        { bool: { minimum_should_match: 1, should: [exists('outlet'), exists('unsaved.outlet')] } },
        { bool: { minimum_should_match: 0, should: [kw(bp, 'b1', 1)] } },
      ],
    }),
    finds: ['own', 'other'],
  },
  'pages to redirect to': {
    records: {
      byUrl: { type: 'state_page', event: 'x', l10n: [{ url: 'shop/cart' }] },
      chosen: { type: 'state_page', event: 'cart' },
      noEvent: { type: 'state_page', l10n: [{ url: 'cart' }] },
      endpoint: { type: 'storage', event: 'cart' },
    },
    body: {
      limit: 50,
      bool: {
        minimum_should_match: 1,
        must: [oneOf('type', ['state_page', 'web_page']), exists('event')],
        must_not: [kw('_meta.guid', 'chosen')],
        should: [words('cart', ['event', 'l10n.url'], {}), words('cart*', ['event', 'l10n.url'], {})],
      },
    },
    finds: ['byUrl'],
  },
  'endpoints, none chosen yet': {
    records: { a: { type: 'put', event: '/orders' }, b: { type: 'get', event: '/orders' } },
    body: {
      limit: 50,
      bool: {
        minimum_should_match: 1,
        must_not: [oneOf('_meta.guid', ['none'])],
        must: [oneOf('type', ['put', 'post']), exists('event')],
        should: [words('', ['event'], {}), words('*', ['event'], {})],
      },
    },
    finds: ['a'],
  },
  'references defined in a blueprint': {
    records: {
      a: { [bp]: 'b1', type: 'object_define_reference' },
      b: { [bp]: 'b1', type: 'object_define_references' },
      c: { [bp]: 'b2', type: 'object_define_reference' },
    },
    body: { limit: -1, bool: { must: [kw(bp, 'b1'), { wildcard: { type: '*_define_reference' } }] } },
    finds: ['a'],
  },
  'scopes in use': {
    records: { a: { scopes: ['orders_edit'] }, b: { scopes: [] }, c: { name: 'x' } },
    body: picker('', ['scopes'], { must: [exists('scopes')] }),
    finds: ['a'],
  },
  'storage events of several storages': {
    records: {
      a: { type: 'storage_event', storages: ['orders'], event: 'document_saved', [bp]: 'b2' },
      b: { type: 'storage_event', storages: ['stock', 'other'], event: 'document_created', [bp]: 'b1' },
      otherEvent: { type: 'storage_event', storages: ['stock'], event: 'document_removed' },
      otherStorage: { type: 'storage_event', storages: ['mails'], event: 'document_saved' },
    },
    body: {
      fields: [bp, 'event', 'storages'],
      sort: { [`${bp}.keyword`]: 'ASC' },
      request_cache: true,
      limit: -1,
      term: { type: 'storage_event', storages: 'orders|stock' },
      term_should: { event: ['document_created', 'document_saved'] },
    },
    finds: ['b', 'a'],
  },
  'blocks of a family that have an address': {
    records: { a: { event: '/x', type: 'get' }, noEvent: { type: 'get' }, other: { event: '/x', type: 'page' } },
    body: {
      limit: -1,
      bool: { must: [exists('event')], minimum_should_match: 1, should: [oneOf('type', ['get', 'put'])] },
    },
    finds: ['a'],
  },
  'the canvas search': {
    records: {
      typeOnly: { [bp]: 'b1', type: 'order' },
      pin: { [bp]: 'b1', type: 'storage', custom_pins: [{ name: 'vat' }, { name: 'order number' }] },
      name: { [bp]: 'b1', type: 'storage', name: 'Order' },
      elsewhere: { [bp]: 'b2', type: 'storage', name: 'Order' },
      other: { [bp]: 'b1', type: 'storage', name: 'Mail' },
    },
    body: {
      limit: 30,
      constant_score: true,
      bool: {
        minimum_should_match: 1,
        should: [kw('_meta.guid', 'order', 50), words('order*', CANVAS_FIELDS), words('order', CANVAS_FIELDS)],
        must: [kw(bp, 'b1', 0)],
      },
    },
    finds: ['name', 'pin', 'typeOnly'],
  },
  'calls into a blueprint from others': {
    records: {
      a: { [bp]: 'b2', function: { _meta: { guid: 'f' }, blueprint_guid: 'b1' } },
      own: { [bp]: 'b1', function: { _meta: { guid: 'f' }, blueprint_guid: 'b1' } },
      unset: { [bp]: 'b2', function: { blueprint_guid: 'b1' } },
    },
    body: {
      exists: ['function._meta.guid'],
      term: { 'function.blueprint_guid': 'b1' },
      term_not: { [bp]: 'b1' },
      fields: [bp, 'function'],
      sort: { [`${bp}.keyword`]: 'ASC' },
      request_cache: true,
      limit: -1,
    },
    finds: ['a'],
  },
  'the block search page': {
    records: {
      old: { name: 'Order mail', type: 'storage', count: 5, _meta: { updated: 1 } },
      new: { name: 'Mail for orders', type: 'storage', count: 5, _meta: { updated: 2 } },
      few: { name: 'Order mail', type: 'storage', count: 2 },
      otherType: { name: 'Order mail', type: 'switch', count: 5 },
      unset: { name: 'Order mail', count: 5 },
    },
    body: {
      include_hits: true,
      limit: 100,
      sort: { '_meta.updated': 'DESC' },
      bool: {
        minimum_should_match: 1,
        should: [words('mail order*', ['name', 'type']), words('mail order', ['name', 'type'], { boost: 2 })],
        must: [
          exists('type'),
          { range: { count: { gt: 2 } } },
          { wildcard: { type: '*stor*' } },
          words('storage', ['type'], {}),
        ],
      },
    },
    finds: ['new', 'old'],
  },
  'flow blocks that nothing starts': {
    records: {
      started: { type: 'log', in_pins: [{ type: 'value' }, { type: 'flow' }] },
      unstarted: { type: 'log', in_pins: [{ type: 'value' }] },
      value: { type: 'number' },
    },
    body: {
      include_hits: true,
      limit: 100,
      sort: { '_meta.updated': 'DESC' },
      bool: {
        minimum_should_match: 1,
        filter: [
          {
            bool: { filter: [oneOf('type', ['log'])], must_not: { term: { 'in_pins.type.keyword': 'flow' } } },
          },
        ],
        should: [words('*', ['name'], { analyze_wildcard: true, default_operator: 'and' })],
      },
    },
    finds: ['unstarted'],
  },
  'a block by the beginning of its guid': {
    records: { ab12: {}, ab34: {}, '9ab1': {} },
    body: {
      limit: 50,
      sort: { '_meta.updated': 'desc' },
      bool: {
        minimum_should_match: 1,
        should: [words('ab1', ['_meta.guid.keyword']), words('ab1*', ['_meta.guid.keyword'])],
      },
    },
    finds: ['ab12'],
  },
})
