import { recordsIn, type Row } from '#components/format/row'
import { ClusterSocket } from '#core/cluster/cluster-socket'
import type { Logger } from '#core/events/logger'
import { messageOf } from '#libs/values'

/** Guids of templates by field; the empty text is the cluster's own template. */
export const TEMPLATES = {
  template_login: 'Login',
  template_security: 'Security',
  template_security_email: 'Security Email',
  template_passwordreset: 'Password Reset',
  template_passwordreset_email: 'Password Reset Email',
  template_passwordless_login_email: 'Passwordless Login Email',
} as const

export interface DomainRecord extends Row {
  name?: string
  /** "CNAME" is served by the cluster; "FORWARD" sends the traffic on to `value`. */
  type?: string
  value?: string
}

export interface EntityInformation extends Row {
  domains: readonly DomainRecord[]
}

export async function readEntity(log: Logger): Promise<EntityInformation> {
  try {
    const entity = await ClusterSocket.request<Row>('GET', '_system/entity/information')
    return { ...entity, domains: recordsIn(entity.domains) }
  } catch (error) {
    log.error('Could not GET entity information', messageOf(error))
    throw error
  }
}

/** The entity itself, edited like a domain that is named as the cluster. */
export function entityAsDomain(entity: EntityInformation, name: string): DomainRecord {
  const templates = Object.keys(TEMPLATES).map((template) => [template, entity[template] ?? ''])
  return { type: 'CNAME', name, ...Object.fromEntries(templates) }
}
