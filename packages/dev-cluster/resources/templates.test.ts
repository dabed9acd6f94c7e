import { afterAll, beforeEach, expect, it } from 'vitest'
import type { BlockType } from '../blueprints/records'
import { PROFILES } from '../seed/profiles'
import { createSite } from '../site'
import type { Stored } from '../store'
import { templateFilesOf, templatesOf, uiComponentsOf } from './templates'

const site = createSite({ profile: PROFILES[0], seed: 'one', now: Date.now, quiet: true })
beforeEach(() => site.reset())
afterAll(() => site.end())

async function ask(method: string, path: string, body?: unknown, username = 'demo') {
  const user = site.cluster.users.all().find((one) => one.username === username)!
  const token = site.cluster.tokens.issue(user)
  return (await site.answer({ method, path, body, token, ip: '127.0.0.1' })).result as Record<string, unknown>
}

it('a file that is written again stays on its pages, and names who wrote it', async () => {
  const file = templateFilesOf(site.cluster.store).all()[0]!
  const path = `_system/state/templatefiles/${file._meta.guid}`
  const body = { type: 'script', name: 'photo', value: 'x', template: file.template_guid }
  const pages = file.load_on_page_guids
  expect(await ask('PUT', path, body, 'tomas')).toMatchObject({
    name: 'photo',
    load_on_page_guids: pages,
    load_on_pages: [{ event: expect.any(String) }],
    last_modified_by: { username: 'tomas' },
  })
  await ask('PUT', `${path}/pages`, { load_on_page_guids: [] })
  expect(await ask('GET', path)).toMatchObject({ value: 'x', load_on_pages: [] })
  expect(await ask('GET', `_system/state/templatefiles/by/template/${file.template_guid}`)).toHaveLength(3)
  expect(await ask('PUT', path, body, 'mira')).toMatchObject({ error: 'INSUFFICIENT_PERMISSIONS' })
})

it('one change of a template is one revision of one change, whoever made it', async () => {
  const { _meta } = templatesOf(site.cluster.store).all()[0]!
  const path = `blueprinttemplates/${_meta.guid}`
  await ask('PUT', path, [{ type: 'set.field', key: 'name', value: 'Portal' }], 'tomas')
  expect(await ask('PUT', `${path}/reactroot`, { content: 'a\n  build!' })).toEqual({
    errors: [{ message: expect.any(String), line: 2, column: 2 }],
  })
  const all = await ask('GET', `${path}/revisions`, { limit: 100, include_hits: true })
  expect(all).toMatchObject([
    { changes_count: 1, user: { username: 'tomas' } },
    { changes_count: 2 },
    { patch: /portal/ },
  ])
})

it('blocks of a component show the markup that it was given', async () => {
  const component = uiComponentsOf(site.cluster.store).all()[0]!
  await ask('PUT', `_system/uicomponents/${component._meta.guid}`, { ...component, html: '<b></b>' })
  const types = await ask('POST', 'blueprintactiontypes/types', { types: [component.block_type] })
  expect((types as unknown as Stored<BlockType>[])[0]).toMatchObject({ html: '<b></b>', group: 'component' })
})
