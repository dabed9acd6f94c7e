import { expect, it } from 'vitest'
import { search } from '../../../../packages/dev-cluster/search'
import { block } from '../../ground/test-blocks'
import { USAGES } from './usages'

const ref = (guid: string) => ({ _meta: { guid } })

/** Blocks as the cluster stores them, with what they refer to. */
const stored = Object.entries({
  caller: { function: ref('own') },
  'caller in a draft': { unsaved: { function: ref('own') } },
  'caller of several': { selected_functions: [null, ref('own')] },
  opener: { modal: ref('own') },
  form: { api: { action_guid: 'own' } },
  own: { api: { action_guid: 'own' } },
  redirect: { type: 'inpinfunction_redirect_page', page: { action_guid: 'other', event: 'club' } },
  'redirect by its old name': { type: 'inpinfunction_redirect_page', page: { action_guid: 'own', event: 'old' } },
  link: { type: 'generalevent_page_link', page: { action_guid: 'own', event: 'club' } },
  listener: { type: 'storage_event', storages: ['stock', 'orders'] },
  writer: { type: 'function_create_documents', storages: ['orders'] },
}).map(([guid, fields]) => ({ _meta: { guid }, type: 'a_type', ...fields }))

it.each([
  ['functionOverview', { type: 'trigger_custom_function' }, ['caller', 'caller in a draft', 'caller of several']],
  ['functionOverview', { type: 'state_flow_modal' }, ['opener']],
  ['apiOverview', { type: 'on_startup_register_uri_post' }, ['form']],
  ['pageInternalRedirects', { event: 'club' }, ['redirect', 'redirect by its old name']],
  ['triggerEventsOverview', { storages: ['orders'] }, ['listener']],
])('%s of %j', (usage, fields, expected) => {
  const bool = USAGES[usage]!.bool(block('own', fields))
  const found = search(stored, { bool, limit: -1 }) as typeof stored
  expect(found.map(({ _meta }) => _meta.guid)).toEqual(expected)
})
