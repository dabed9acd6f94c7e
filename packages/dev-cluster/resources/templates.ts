import type { Block } from '../blueprints/records'
import type { Cluster } from '../cluster'
import { ApiError } from '../errors'
import { personOf, requirePermission } from '../rights'
import { collection, recordIn, requireFields, type Call, type Resource } from '../routes'
import { search } from '../search'
import type { Store } from '../store'
import { changeBlockType } from './block-types'
import { DEFAULT_HTML, STATE_PAGE } from './template-defaults'

interface Changed {
  last_modified_by?: unknown
}

export interface Template extends Changed {
  name: string
  type?: string
  login: boolean
  html: string
  stylesheet: string
  script: string
  reactroot?: string
  csp: object
  in_pins?: object[]
  [setting: string]: unknown
}

/** A script or stylesheet that belongs to a template of pages built in the browser. */
export interface TemplateFile extends Changed {
  type: string
  name: string
  value: string
  template_guid: string
  /** Without any it is loaded on all pages. */
  load_on_page_guids: string[]
}

/** Markup of a component, which blocks of one type show. */
export interface UiComponent extends Changed {
  name: string
  group: string
  html: string
  template_guid: string
  block_type: string
}

const EDITS = 'setting_edit_blueprints'
const TEMPLATES = 'blueprinttemplates'
const FILES = '_system/state/templatefiles'

export const templatesOf = (store: Store) => store.collection<Template>(TEMPLATES, { revisions: true })
export const templateFilesOf = (store: Store) => store.collection<TemplateFile>('templatefiles')
export const uiComponentsOf = (store: Store) => store.collection<UiComponent>('uicomponents')

const signed = <T extends object>(fields: T, { user }: Pick<Call, 'user'>): T => ({
  ...fields,
  last_modified_by: personOf(user),
})

export const templates: Resource = (cluster) => {
  const { store } = cluster
  const records = templatesOf(store)

  return {
    ...collection<Template>({
      path: TEMPLATES,
      records,
      writes: EDITS,
      accept(template, call) {
        requireFields(template, ['name'])
        return signed(template, call)
      },
    }),
    [`GET ${TEMPLATES}/default/html`]: () => Object.entries(DEFAULT_HTML).map(([type, html]) => ({ type, html })),
    [`GET ${TEMPLATES}/stateui/html`]: () => ({ page: STATE_PAGE }),
    /** Code with "build!" in it is refused, as by a compiler. */
    [`PUT ${TEMPLATES}/:guid/reactroot`]: (call) => {
      requirePermission(call.user, EDITS)
      const template = records.get(call.params.guid!)
      const reactroot = String(recordIn(call).content ?? '')
      const errors = reactroot.split('\n').flatMap((text, at) => {
        const column = text.indexOf('build!')
        return column < 0 ? [] : [{ message: 'Unexpected token', line: at + 1, column }]
      })
      if (errors.length) return { errors }
      return records.replace(template._meta.guid, signed({ ...template, reactroot }, call), { by: personOf(call.user) })
    },
    [`GET ${TEMPLATES}/:guid/revisions`]: (call) =>
      search(records.revisions(call.params.guid!), { ...recordIn(call), include_hits: false }),

    ...filesIn(cluster),
    ...componentsIn(cluster),
  }
}

function filesIn({ store }: Cluster) {
  const records = templateFilesOf(store)
  const blocks = store.collection<Block>('blueprintactions')
  const show = (file: TemplateFile) => ({
    ...file,
    load_on_pages: file.load_on_page_guids.flatMap((guid) => blocks.find(guid) ?? []).map(({ event }) => ({ event })),
  })

  return {
    ...collection<TemplateFile>({
      path: FILES,
      records,
      writes: EDITS,
      put: 'whole',
      show,
      accept({ template, ...sent }: TemplateFile & { template?: string }, call, before) {
        const { type, name, value = '', template_guid = template } = { ...before, ...sent }
        requireFields({ type, name, template: template_guid }, ['type', 'name', 'template'])
        const load_on_page_guids = before?.load_on_page_guids ?? []
        return signed({ type, name, value, template_guid: template_guid!, load_on_page_guids }, call)
      },
    }),
    [`GET ${FILES}/by/template/:guid`]: ({ params }: Call) =>
      records
        .all()
        .filter(({ template_guid }) => template_guid === params.guid)
        .map(show),
    [`PUT ${FILES}/:guid/pages`]: (call: Call) => {
      requirePermission(call.user, EDITS)
      const { load_on_page_guids: guids } = recordIn(call)
      if (!Array.isArray(guids)) throw new ApiError('INVALID_BODY', { fields: ['load_on_page_guids'] })
      const file = { ...records.get(call.params.guid!), load_on_page_guids: guids.map(String) }
      return show(records.replace(call.params.guid!, signed(file, call)))
    },
  }
}

function componentsIn(cluster: Cluster) {
  const records = uiComponentsOf(cluster.store)
  return {
    ...collection<UiComponent>({
      path: '_system/uicomponents',
      records,
      writes: EDITS,
      put: 'whole',
      accept: signed,
      // The component's blocks show the new markup from now on.
      wrote(_, after) {
        if (after?.block_type) changeBlockType(cluster, after.block_type, { html: after.html })
      },
    }),
    'GET _system/uicomponents_by_template_guid/:guid': ({ params }: Call) =>
      records.all().filter(({ template_guid }) => template_guid === params.guid),
  }
}
