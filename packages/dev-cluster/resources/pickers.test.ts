import { afterAll, beforeEach, describe, expect, it } from 'vitest'
import type { Block, BlockType } from '../blueprints/records'
import { exists, kw, oneOf, picker, words } from '../search/body-cases'
import { PROFILES } from '../seed/profiles'
import { createSite } from '../site'
import type { Stored } from '../store'
import { publicFile } from './assets'

const site = createSite({ profile: PROFILES[0], seed: 'one', now: Date.now, quiet: true })
beforeEach(() => site.reset())
afterAll(() => site.end())

async function ask(method: string, path: string, body?: unknown, username = 'demo') {
  const user = site.cluster.users.all().find((one) => one.username === username)!
  const token = site.cluster.tokens.issue(user)
  const { status, result } = await site.answer({ method, path, body, token, ip: '127.0.0.1' })
  return status === 200 ? result : (result as { error: string }).error
}
const found = async (path: string, body: unknown) => (await ask('POST', `${path}/search`, body)) as Stored<Block>[]
const blocks = () => site.cluster.store.collection<Block>('blueprintactions').all()
const blockOf = (type: string, event: string) => blocks().find((one) => one.type === type && one.event === event)!

describe('the first data lets every list of callers show something', () => {
  const guidOf = (type: string, event: string) => blockOf(type, event)._meta.guid
  const actions = 'blueprintactions'
  const cases: [string, string, () => object, (keyof Block)[], unknown[][]][] = [
    [
      'calls of a function, from several blueprints',
      actions,
      () => ({
        limit: -1,
        bool: { must: [kw('function._meta.guid', guidOf('trigger_custom_function', 'round_price'))] },
      }),
      ['blueprint_title'],
      [['Order processing'], ['Price rules']],
    ],
    [
      'templates that call it',
      'blueprinttemplates',
      () => {
        const guid = guidOf('trigger_custom_function', 'format_amount')
        return { limit: -1, bool: { must: [kw('in_pins.default_function_guid', guid)] } }
      },
      ['name'],
      [['Order page']],
    ],
    [
      'those who open a modal',
      actions,
      () => ({ limit: -1, bool: { must: [kw('modal._meta.guid', guidOf('state_flow_modal', 'order-details'))] } }),
      ['blueprint_title', 'type'],
      [['Customer club', 'function_execute_state_modal']],
    ],
    [
      'users of an endpoint',
      actions,
      () => ({ bool: { must: [kw('api.action_guid', guidOf('on_startup_register_uri_post', 'orders'))] } }),
      ['blueprint_title', 'type'],
      [['Customer club', 'generalevent_api_link']],
    ],
    [
      'redirects to a page',
      actions,
      () => ({ bool: { must: [kw('page.event', 'portal/profile'), kw('type', 'inpinfunction_redirect_page')] } }),
      ['blueprint_title'],
      [['Customer club']],
    ],
    [
      'what writes documents that a storage event waits for',
      actions,
      () => ({
        fields: ['type', 'storages', 'blueprint_guid'],
        sort: { 'blueprint_guid.keyword': 'ASC' },
        term: { type: 'function_remove_document|function_remove_documents', storages: 'customers' },
        limit: -1,
      }),
      ['type', 'storages'],
      [['function_remove_documents', ['customers']]],
    ],
    [
      'references of one kind',
      actions,
      () => {
        const { blueprint_guid } = blocks().find(({ type }) => type === 'geo_point_use_reference')!
        const must = [kw('blueprint_guid', blueprint_guid), { wildcard: { type: 'geo_point_define_reference' } }]
        return picker('', ['value', 'unsaved.value'], { must })
      },
      ['value'],
      [['warehouse']],
    ],
    [
      'pages by a part of an address in another language',
      actions,
      () => ({
        limit: 50,
        bool: {
          minimum_should_match: 1,
          must: [oneOf('type', ['uicomponent_page', 'state_page', 'web_page']), exists('event')],
          must_not: [kw('_meta.guid', 'NONESELECTED')],
          should: [words('lid', ['event', 'l10n.url'], {}), words('lid*', ['event', 'l10n.url'], {})],
        },
      }),
      ['event'],
      [['club/join']],
    ],
  ]
  it.each(cases)('%s', async (_, path, body, fields, rows) => {
    const answer = await found(path, body())
    expect(answer.map((row) => fields.map((field) => row[field])).toSorted()).toEqual(rows)
  })
})

it('keeps a text for each language of a key, and gives it up alone or with its language', async () => {
  const key = 'club/a:b %?'
  const path = `_system/languages/${encodeURIComponent(key)}`
  const write = (language: string, translation: string, user?: string) =>
    ask('PUT', '_system/language', { key, language, translation }, user)
  await write('en', 'First')
  await write('fr', 'Premier')
  await write('en', '')
  expect(await ask('GET', path)).toMatchObject([
    { language: 'en', value: '' },
    { language: 'fr', value: 'Premier' },
  ])
  expect(await write('en', 'Mine', 'mira')).toBe('INSUFFICIENT_PERMISSIONS')
  expect(await ask('PUT', '_system/language', { language: 'en', translation: 'x' })).toBe('INVALID_BODY')

  const [{ _meta }] = (await ask('GET', path)) as [Stored]
  expect(_meta.guid.split(':')[0]).toBe('1')
  await ask('DELETE', `_system/languages/${encodeURIComponent(_meta.guid)}`)
  expect(await ask('GET', path)).toMatchObject([{ language: 'fr' }])
  await ask('DELETE', '_system/language/fr/all')
  expect([await ask('GET', path), await ask('GET', '_system/languages')]).toEqual([[], ['en', 'nl', 'de']])
})

it('refuses a component that does not build, and gives its blocks the new pins when it is put to use', async () => {
  const path = '_system/react/components'
  const [component] = await found(path, { term: { component_identifier: 'order_overview' } })
  const { guid } = component!._meta
  const change = (key: string, value: unknown) => ask('PUT', `${path}/${guid}`, [{ type: 'set.field', key, value }])
  expect(await change('component', 'const a = 1\nlint!')).toMatchObject({ success: false, lint_errors: [{ line: 2 }] })
  expect(await change('component', 'build!')).toMatchObject({ success: false, build_error: expect.any(String) })
  expect(await ask('GET', `${path}/${guid}`)).toEqual(component)

  expect(await change('inpins', [{ id: 'year', name: 'Year', type: 'number' }])).toMatchObject({ success: true })
  const name = 'state_react_order_overview'
  const typeNow = async () =>
    ((await ask('POST', 'blueprintactiontypes/types', { types: [name] })) as [Stored<BlockType>])[0]
  const before = await typeNow()
  const heard: unknown[] = []
  const { connection, close } = site.channels.connect((frame) => heard.push(frame))
  connection.channels.add(`blueprintactions:updates:${blocks().find(({ type }) => type === name)!.blueprint_guid}`)
  await ask('POST', 'blueprints/deploy-selected', { types: [{ type: 'update-component', guid }] })
  close()
  const after = await typeNow()
  expect([before.in_pins.length, after.in_pins]).toEqual([2, [expect.objectContaining({ id: 'year', type: 'number' })]])
  const message = { method: 'component-updated', component_type: name, component_update_hash: after._meta.update_hash }
  expect(heard.at(-1)).toMatchObject({ broadcast: { websocket_id: 'system', message } })
  expect(after._meta.update_hash).not.toBe(before._meta.update_hash)
})

it('shows public files only, and a removed one to nobody', async () => {
  const search = picker('svg', ['name', 'path'], { must: [{ wildcard: { path: '*public*' } }] }, 100)
  const files = await found('_system/assets', search)
  expect([files.length, files.every(({ path }) => String(path).startsWith('/public/'))]).toEqual([26, true])
  const { _meta, path } = files[0]!
  const name = String(path).replace('/public/', '')
  expect(publicFile(site.cluster.store, name)?.data.toString()).toContain('<svg')
  await ask('DELETE', `_system/assets/${_meta.guid}`)
  expect(publicFile(site.cluster.store, name)).toBeUndefined()
})

it('connects a block by a code that the provider gave, once, and makes it nobody’s draft', async () => {
  const type = 'carrierconnection_create_label'
  const block = blocks().find((one) => one.type === type)!
  const connect = (code: string, body: object = {}) =>
    ask('POST', 'blueprintactions/connect/oauth', { code, guid: block._meta.guid, type, localhost: true, ...body })
  site.cluster.oauthCodes.add('given')
  expect(await connect('made up')).toBe('OAUTH_CODE_INVALID')
  expect(await connect('given', { type: 'function_email' })).toBe('DOCUMENT_NOT_FOUND')
  expect([await connect('given'), await connect('given')]).toEqual([{}, 'OAUTH_CODE_INVALID'])
  const after = blocks().find((one) => one.type === type)!
  expect([typeof after.oauth_access_token, after.unsaved]).toEqual(['string', undefined])
})
