import type { Cluster } from '../cluster'
import type { Domain, EntityTemplates } from '../resources/entity'

export function seedDomains({ store }: Cluster): void {
  const templates = store.collection('blueprinttemplates').all()
  const [template_login, template_security_email] = templates.map(({ _meta }) => _meta.guid)
  store.collection<EntityTemplates>('entity').seed({ template_security_email })
  const domains = store.collection<Domain>('domains')
  domains.seed({ name: 'shop.haldenmoss.example', type: 'CNAME', template_login })
  domains.seed({ name: 'portal.haldenmoss.example', type: 'CNAME' })
  domains.seed({ name: 'old.haldenmoss.example', type: 'FORWARD', value: 'shop.haldenmoss.example' })
}
