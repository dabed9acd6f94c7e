import { expect, test } from 'vitest'
import type { ActionRecord, ActionTypeDefinition } from '../../model/records'
import { block } from '../../ground/test-blocks'
import { menuEntries } from './entries'

const known = { base_group: 'web shop', service_documentation: 'https://docs.example' }

test.each<[string, Partial<ActionRecord>, ActionTypeDefinition, string[]]>([
  ['whose type is gone', { type: 'old_block' }, {}, ['revisions']],
  ['of a type with a service behind it', {}, known, ['revisions', 'documentation', 'web shop documentation']],
  ['that ends a wire', { type: 'flow_line_stop' }, {}, []],
  ['that is removed', { is_removed: true }, {}, ['undo', 'revisions']],
  [
    'that is a public function',
    { type: 'trigger_custom_function', is_public: true },
    {},
    ['view functions', 'function description', 'revisions', 'make private', 'play simulation'],
  ],
  [
    'with several pins of its own',
    {
      custom_pins: [
        { id: 'a', type: 'value' },
        { id: 'b', type: 'value' },
      ],
    },
    { add_custom_in_pins: true },
    ['revisions', 'edit pin sorting'],
  ],
])('the menu of a block %s', (_, fields, definition, texts) => {
  expect(menuEntries({ block: block('a', fields), definition }).map(({ text }) => text)).toEqual(texts)
})

test('a disconnected account leaves nothing of itself on the block', () => {
  const connected = block('a', { oauth_access_token: 'x', oauth_refresh_token: 'y', oauth_host: 'z', label: 'Mail' })
  const tap = menuEntries({ block: connected, definition: {} }).find(({ text }) => text === 'Disconnect oAuth')!.tap
  if (!('change' in tap)) throw new Error('It changes the block')
  expect(tap.change({ block: connected, definition: {}, records: new Map() })).toEqual([block('a', { label: 'Mail' })])
})
