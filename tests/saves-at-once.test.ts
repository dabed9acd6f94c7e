import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { useWindows } from './support/windows'

const { cluster, openWindow } = useWindows()

const TEMPLATES = 'blueprinttemplates'
const SETTINGS = '_system/system_key_value'
const COMPONENTS = '_system/react/components'
const HOME = '_system/homeassist/devices'
const DOMAIN = 'shop.haldenmoss.example'

const read = (path: string) => cluster.asDemo(path, {}, 'GET')
const find = async (path: string, field: string, text: string) =>
  (await cluster.asDemo(`${path}/search`, { term: { [`${field}.keyword`]: text } }))[0]
const guidOf = async (path: string, field: string, text: string) => (await find(path, field, text))._meta.guid
const named = (records: readonly { name: string }[], wanted: string) => records.find(({ name }) => name === wanted)

type Step = (page: Page) => Promise<unknown>
const fill =
  (label: string, text: string): Step =>
  (page) =>
    page.locator('input, textarea').and(page.getByLabel(label)).fill(text)
const choose =
  (label: string, option: string): Step =>
  (page) =>
    page.getByLabel(label, { exact: true }).selectOption(option)
const press =
  (name: string): Step =>
  (page) =>
    page.getByRole('button', { name, exact: true }).first().click()

interface Case {
  route: () => string | Promise<string>
  begin?: Step
  /** The change that each of the two windows makes before it saves. */
  changes: readonly [Step, Step]
  save?: string
  /** The request that both send. */
  sent: readonly [method: string, path: string]
  stored: () => Promise<unknown>
  expected: object
}

const TEMPLATE = expect.stringMatching(/./)
const cases: Record<string, Case> = {
  'a domain': {
    route: () => `domains/edit/${DOMAIN}`,
    changes: [choose('Login', '-'), choose('Password Reset', 'Order page')],
    sent: ['PUT', '_system/entity/domains'],
    stored: async () => named((await read('_system/entity/information')).domains, DOMAIN),
    expected: { template_login: '', template_passwordreset: TEMPLATE },
  },
  "the cluster's own templates": {
    route: () => 'domains/edit/entity/templates',
    changes: [choose('Login', 'Order page'), choose('Password Reset', 'Order page')],
    sent: ['PUT', '_system/entity'],
    stored: () => read('_system/entity/information'),
    expected: { template_login: TEMPLATE, template_passwordreset: TEMPLATE },
  },
  'a service provider': {
    route: () => 'service-providers',
    begin: (page) => page.getByText('postmark-production').first().click(),
    changes: [fill('From address', 'own@haldenmoss.example'), choose('Message stream', 'broadcast')],
    save: 'Save changes',
    sent: ['PATCH', '_system/service-providers'],
    stored: async () => named((await read('_system/service-providers')).providers, 'postmark-production'),
    expected: { config: { from: 'own@haldenmoss.example', message_stream: 'broadcast' } },
  },
  'the defaults of a template': {
    route: async () => `templates/${await guidOf(TEMPLATES, 'name', 'Order page')}/inpins`,
    changes: [fill('title', 'Own'), fill('note', 'Theirs')],
    save: 'Save Changes',
    sent: ['PUT', TEMPLATES],
    stored: () => find(TEMPLATES, 'name', 'Order page'),
    expected: { in_pins: [{ default_value: 'Own' }, { id: 'amount' }, { default_value: 'Theirs' }] },
  },
  'the settings of a template': {
    route: async () => `templates/${await guidOf(TEMPLATES, 'name', 'Price list')}`,
    changes: [fill('Script-src', 'a'), fill('Img-src', 'b')],
    sent: ['PUT', TEMPLATES],
    stored: () => find(TEMPLATES, 'name', 'Price list'),
    expected: { csp: { script: 'a', img: 'b' } },
  },
  'a secure setting': {
    route: async () => `settings/edit/${await guidOf(SETTINGS, 'label', 'carrier.secret')}`,
    changes: [
      async (page) => {
        await fill('Key', 'carrier.key')(page)
        await fill('Value', 'new')(page)
      },
      fill('Description', 'For parcels'),
    ],
    sent: ['PUT', 'settings'],
    stored: () => find(SETTINGS, 'label', 'carrier.key'),
    expected: { description: 'For parcels' },
  },
  'the pins of a component': {
    route: async () => `components/edit/${await guidOf(COMPONENTS, 'name', 'OrderOverview')}`,
    changes: [press('Remove title'), press('Remove orders')],
    save: 'Save changes',
    sent: ['PUT', COMPONENTS],
    stored: () => find(COMPONENTS, 'name', 'OrderOverview'),
    expected: { component_inpins: [] },
  },
  'a device': {
    route: async () => `home-automation/devices/${(await read(HOME)).devices[0].id}`,
    changes: [fill('Name', 'Own'), fill('Room', 'Theirs')],
    sent: ['POST', HOME],
    stored: async () => named((await read(HOME)).devices, 'Own'),
    expected: { room: 'Theirs' },
  },
}

it.each(Object.entries(cases))('%s keeps what two people save at the same moment', async (_, record) => {
  const { route, begin, changes, save = 'Save', sent, stored, expected } = record
  const at = await route()
  const pages = await Promise.all(changes.map(() => openWindow('demo', at)))
  for (const [own, page] of pages.entries()) {
    await begin?.(page)
    await changes[own]!(page)
  }
  // Both have read the record before the first of them writes it.
  const [method, path] = sent
  await cluster.control('fail', { method, path, delay: 400, times: 2 })
  await Promise.all(pages.map(press(save)))
  await expect.poll(stored, { timeout: 20_000 }).toMatchObject(expected)
})
