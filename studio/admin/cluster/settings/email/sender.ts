// The sender of the cluster's e-mails, as inboxes will show it.

import { textOf } from '#libs/values'
import type { NodeSettingsMap } from '../catalogue'

const trimmed = (value: unknown): string => textOf(value).trim()

export const isLettermint = ({ email_service }: NodeSettingsMap): boolean => email_service === 'lettermint'
export const providerName = (settings: NodeSettingsMap): string => (isLettermint(settings) ? 'Lettermint' : 'Postmark')

export function senderNamePlaceholder({ cluster_name }: NodeSettingsMap): string {
  return trimmed(cluster_name) ? `${trimmed(cluster_name)} (cluster name)` : 'e.g. Kelm Platform'
}

const nameOf = ({ email_from_name, cluster_name }: NodeSettingsMap) => trimmed(email_from_name) || trimmed(cluster_name)

export const senderNamePreview = (settings: NodeSettingsMap): string =>
  nameOf(settings) || 'the sender address itself (e.g. “support”)'

export function senderFromPreview(settings: NodeSettingsMap): string {
  const address = trimmed(settings.email_default_from)
  if (!address) return 'the entity’s own email_default_from, or the built-in fallback'
  const name = nameOf(settings)
  return address.includes('<') || !name ? address : `"${name}" <${address}>`
}

export function systemKeyPlaceholder({ email_default_from }: NodeSettingsMap): string {
  return trimmed(email_default_from) ? `${trimmed(email_default_from)} (cluster setting)` : 'support@example.com'
}
