import { ApiError } from '../errors'
import { requirePermission } from '../rights'
import { recordIn, type Answer, type Resource } from '../routes'

const TEMPLATES = [
  'template_login',
  'template_security',
  'template_security_email',
  'template_passwordreset',
  'template_passwordreset_email',
  'template_passwordless_login_email',
] as const

/** Guids of templates; the empty text is the cluster's own. */
export type EntityTemplates = Partial<Record<(typeof TEMPLATES)[number], string>>

export interface Domain extends EntityTemplates {
  name: string
  /** Served by the cluster, or sent on to `value`. */
  type: 'CNAME' | 'FORWARD'
  value?: string
}

/** The names under which the cluster answers, and the templates of its sign-in pages and mails. */
export const entity: Resource = ({ store }) => {
  const entities = store.collection<EntityTemplates>('entity')
  const domains = store.collection<Domain>('domains')
  const named = (name: unknown) => domains.all().find((domain) => domain.name === name)

  const managing =
    (answer: Answer): Answer =>
    (call) => {
      requirePermission(call.user, 'setting_manage_domains')
      return answer(call)
    }

  function checked(fields: Partial<Domain>): Domain {
    const { name, type } = fields
    const wrong = [...(name ? [] : ['name']), ...(type === 'CNAME' || type === 'FORWARD' ? [] : ['type'])]
    if (wrong.length > 0) throw new ApiError('INVALID_BODY', { fields: wrong })
    return fields as Domain
  }

  return {
    'GET _system/entity/information': () => {
      const own = entities.all()[0]
      return {
        ...Object.fromEntries(TEMPLATES.map((template) => [template, own?.[template] ?? ''])),
        // A domain is known by its name alone.
        domains: domains.all().map(({ _meta, ...domain }) => domain),
      }
    },
    'PUT _system/entity': managing((call) => {
      const sent = recordIn(call)
      const own = entities.all()[0]
      const chosen = TEMPLATES.filter((template) => typeof sent[template] === 'string')
      const templates = { ...own, ...Object.fromEntries(chosen.map((template) => [template, sent[template]])) }
      if (own) entities.replace(own._meta.guid, templates)
      else entities.create(templates)
    }),
    'POST _system/entity/domains': managing((call) => {
      const domain = checked(recordIn(call))
      if (named(domain.name)) throw new ApiError('DOMAIN_ALREADY_EXISTS', { fields: ['name'] })
      domains.create(domain)
    }),
    'PUT _system/entity/domains': managing((call) => {
      const { originalname, ...sent } = recordIn(call)
      const before = named(originalname ?? sent.name)
      if (!before) throw new ApiError('DOCUMENT_NOT_FOUND')
      const after = checked({ ...before, ...sent })
      const other = named(after.name)
      if (other && other !== before) throw new ApiError('DOMAIN_ALREADY_EXISTS', { fields: ['name'] })
      domains.replace(before._meta.guid, after)
    }),
    'DELETE _system/entity/domains/:name': managing(({ params }) => {
      const domain = named(params.name)
      if (!domain) throw new ApiError('DOCUMENT_NOT_FOUND')
      domains.remove(domain._meta.guid)
    }),
  }
}
