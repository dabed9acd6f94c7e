// @vitest-environment happy-dom
import { describe, expect, it } from 'vitest'
import { createMemoryHistory } from 'vue-router'
import { createStudioRouter } from './router'
import { filterMenu, isCurrentPage, menu, type MenuViewer } from './side-menu'

const root = { key: 'is_root_user', value: 'on' }
const activity = { key: 'setting_user_activity_view', value: 'on' }
const everything: MenuViewer = {
  host: 'a',
  nodeFlags: { homeAutomation: true },
  capabilities: { agentAccess: true },
  settings: [root, activity],
}
const titles = (viewer: MenuViewer, search = '') =>
  filterMenu(viewer, search).flatMap(({ group, items }) => [group, ...items.map(({ name }) => name)])

it('leads from each entry to a page of its own', () => {
  const router = createStudioRouter({}, createMemoryHistory())
  const links = filterMenu(everything, '').flatMap(({ items }) => items.map(({ link }) => link))
  expect([...new Set(links)]).toEqual(links)
  for (const link of links) expect(router.resolve(`/a${link}`).meta.notfound, link).toBeUndefined()
})

describe('who sees what', () => {
  it.each<[string, Partial<MenuViewer>, string[]]>([
    ['a browser', { capabilities: { agentAccess: false } }, ['Agent Access']],
    ['no settings', { settings: [] }, ['Live Logs', 'User Activity']],
    ['a root user', { settings: [root] }, ['User Activity']],
    ['a setting that is off', { settings: [root, { ...activity, value: 'off' }] }, ['User Activity']],
    [
      'no home automation',
      { nodeFlags: { homeAutomation: false } },
      ['Home Automation', ...menu.find(({ group }) => group === 'Home Automation')!.items.map(({ name }) => name)],
    ],
  ])('%s', (_, viewer, hidden) => {
    const all = titles(everything)
    for (const name of hidden) all.splice(all.lastIndexOf(name), 1)
    expect(titles({ ...everything, ...viewer }).toSorted()).toEqual(all.toSorted())
  })

  it('only titles until the cluster is known', () => {
    expect(titles({ ...everything, host: '' })).toEqual(menu.map(({ group }) => group))
  })
})

describe('search', () => {
  it('looks at the labels that the viewer may see', () => {
    expect(titles({ ...everything, settings: [] }, 'LOGS ')).toEqual([
      'Dashboard',
      'Audit Logs',
      'Cluster Management',
      'All Logs',
    ])
    expect(titles({ ...everything, settings: [] }, 'live')).toEqual([])
  })
})

it.each([
  ['/a/settings/create', '/a/settings', true],
  ['/a/home-automation/devices/7', '/a/home-automation/devices', true],
  ['/a/home', '/a/home', true],
  ['/a/home-automation/devices', '/a/home', false],
  ['/a/blueprinttags', '/a/blueprints', false],
  ['/a', '/', false],
])('%s marks %s: %s', (path, link, current) => {
  expect(isCurrentPage(path, link)).toBe(current)
})
