import type { Block, BlockType } from '../blueprints/records'
import type { Cluster } from '../cluster'
import { DEFAULT_HTML, STATE_PAGE } from '../resources/template-defaults'
import { templateFilesOf, templatesOf, uiComponentsOf, type Template } from '../resources/templates'
import { personOf } from '../rights'
import { DAY, HOUR, MINUTE, type Stored } from '../store'

const TEMPLATES: readonly [name: string, type?: string][] = [
  ['Customer portal', 'uistate'],
  ['Shop page', 'web'],
  ['Club page', 'web'],
  ['Back office', 'ui'],
  ['Invoice mail', 'email'],
  ['Order received', 'email'],
  ['List of the day', 'email'],
  ...['login', 'security', 'passwordreset', 'passwordresetemail'].map((type): [string, string] => [type, type]),
  // A template from before there were types.
  ['Price list'],
]

const WEB = '<html><head>{{{head}}}</head><body>{{{body}}}</body></html>'
const HTML = new Map(Object.entries({ ...DEFAULT_HTML, uistate: STATE_PAGE, web: WEB }))

/** The template of the customers' pages comes first. */
export function seedTemplates({ store }: Cluster): readonly Stored<Template>[] {
  const created = store.ago(300 * DAY)
  return TEMPLATES.map(([name, type]) => {
    const html = HTML.get(type ?? 'ui')!
    const typed = type ? { type } : {}
    return templatesOf(store).seed(
      { name, ...typed, login: false, html, stylesheet: '', script: '', csp: {} },
      { created },
    )
  })
}

const SCRIPT = `document.querySelectorAll('[data-stock]').forEach((place) => {
  place.classList.toggle('is-low', Number(place.dataset.stock) < 5)
})
`
const STYLE = `@media print {
  nav, footer { display: none; }
}
`

/** Seeds what belongs to templates and names blocks, once there are blocks. */
export function seedTemplateFiles({ store, users }: Cluster): void {
  const [robin, ines] = ['demo', 'ines'].map((name) => personOf(users.all().find(({ username }) => username === name)!))
  const templates = templatesOf(store)
  const named = (wanted: string) => templates.all().find(({ name }) => name === wanted)!._meta.guid
  const portal = named('Customer portal')
  const pages = store
    .collection<Block>('blueprintactions')
    .all()
    .filter(({ type }) => type === 'state_page')

  const files = templateFilesOf(store)
  const file = { template_guid: portal, load_on_page_guids: [] }
  files.seed(
    {
      ...file,
      type: 'script',
      name: 'profile-photo',
      value: SCRIPT,
      last_modified_by: robin,
      load_on_page_guids: pages.slice(0, 1).map(({ _meta }) => _meta.guid),
    },
    { created: store.ago(20 * MINUTE) },
  )
  files.seed(
    { ...file, type: 'stylesheet', name: 'invoice-print', value: STYLE, last_modified_by: ines },
    { created: store.ago(3 * DAY) },
  )
  // Older clusters named the type of stylesheets so.
  files.seed(
    { ...file, type: 'css', name: 'stock-badge', value: '.is-low { color: #b3261e; }\n' },
    { created: store.ago(31 * DAY) },
  )

  const block_type = 'component_custom_order_card'
  const card = store
    .collection<BlockType>('blueprintactiontypes')
    .all()
    .find(({ type }) => type === block_type)!
  uiComponentsOf(store).seed(
    {
      name: 'OrderCard',
      group: 'Orders',
      html: String(card.html),
      block_type,
      template_guid: named('Back office'),
      last_modified_by: ines,
    },
    { created: store.ago(12 * DAY) },
  )

  const changed = { html: { old: '', new: STATE_PAGE }, csp: { old: {}, new: { img: "'self'" } } }
  const revisions = [
    { executed: store.ago(2 * HOUR), user: ines, changes_count: 2, changes_json: JSON.stringify(changed) },
    { executed: store.ago(200 * DAY), user: robin, patch: '-portal\n+Customer portal' },
  ]
  for (const { executed, ...revision } of revisions) {
    templates.addRevision(portal, { executed: executed * 1000, ...revision })
  }
}
