import { numberOf, type Row } from '#components/format/row'
import { html } from '#core/text/html'
import { textOf } from '#libs/values'
import {
  anyOf,
  blockReference,
  code,
  filterChip,
  muted,
  plain,
  settingsLink,
  userReference,
  usersLink,
  warned,
  type Fragment,
} from './fragments'

export type Severity = 'critical' | 'warn' | 'notice' | 'info'

type Tell = (data: Row, host: string) => Fragment

export interface AuditEvent {
  label: string
  severity: Severity
  /** The event means this only in entries of this category. */
  onlyWhen?: string
  what: Tell
  where?: Tell
  /** Advice for the operator. */
  fix?: Tell
}

const LONGEST_AGENT = 70
const LONGEST_ERROR = 120

const key: Tell = (data) => code(data.label || data.key)
const range: Tell = (data) => code(data.range || data.ip)
const username: Tell = (data) => plain(data.username)
const confirmAdmin: Tell = (_, host) =>
  html`confirm this was intended — revoke on ${usersLink('the users page', host)} if not`

function blockedBecause({ host, resolved_ip, reason }: Row): Fragment {
  const chip = filterChip('host', host)
  if (textOf(resolved_ip)) return html`${chip} resolved to ${code(resolved_ip)}, a private/internal address`
  if (reason === 'blocked_scheme') return html`the URL used a scheme other than http/https`
  return html`${chip} is a private/internal address`
}

function howToAllow({ allowlist_entries, setting, resolution, message }: Row, host: string): Fragment {
  const entries = anyOf(allowlist_entries)
  if (entries.length) {
    return html`add ${entries} to ${settingsLink(textOf(setting) || 'http_outbound_allowlist', host)}`
  }
  return plain(resolution) || plain(message)
}

function signedIn({ method, verified }: Row): Fragment {
  const way = textOf(method)
  const how = way === 'password' ? 'with a password' : way && `passwordless (${way.replace(/^passwordless_/, '')})`
  return html`authenticated ${plain(how)}${verified === false ? html` ${muted('— 2FA still pending')}` : ''}`
}

/** The meaning of each event in the audit log. */
export const AUDIT_EVENTS: Readonly<Record<string, AuditEvent>> = {
  blocked_outbound_request: {
    label: 'Outbound request blocked',
    severity: 'warn',
    what: blockedBecause,
    where: blockReference,
    fix: howToAllow,
  },
  cluster_admin_login: {
    label: 'Cluster Admin signed in',
    severity: 'notice',
    what: signedIn,
    where: ({ ip, user_agent }) =>
      html`${filterChip('ip', ip) || code('unknown IP')} ${muted(textOf(user_agent).slice(0, LONGEST_AGENT))}`,
    fix: (_, host) =>
      html`if this was not expected, revoke the session and review ${usersLink('cluster admins', host)}`,
  },
  created_cluster_admin: {
    label: 'Cluster Admin account created',
    severity: 'critical',
    what: (data, host) => html`${userReference(data, host)} was created with full cluster access`,
    fix: confirmAdmin,
  },
  granted_cluster_admin: {
    label: 'Cluster Admin granted',
    severity: 'critical',
    what: (data, host) => html`${userReference(data, host)} was promoted to full cluster access`,
    fix: confirmAdmin,
  },
  revoked_cluster_admin: {
    label: 'Cluster Admin revoked',
    severity: 'notice',
    what: (data, host) => html`${userReference(data, host)} no longer has full cluster access`,
  },
  removed_storage: {
    label: 'Storage deleted',
    severity: 'critical',
    what: ({ storage, documents }) =>
      html`${filterChip('storage', storage)}
      ${numberOf(documents) > 0 ? `holding ${numberOf(documents)} documents` : '(it was empty)'}`,
    where: ({ index_dropped }) =>
      index_dropped ? html`backing index dropped too` : warned('backing index NOT dropped'),
    fix({ index_dropped, index_drop_error }) {
      if (index_dropped) return ''
      const error = textOf(index_drop_error).slice(0, LONGEST_ERROR)
      return html`an orphaned index is still holding shards and needs deleting by
      hand${error && html`: ${plain(error)}`}`
    },
  },
  created_user: {
    label: 'User created',
    severity: 'info',
    what: (data, host) =>
      html`${userReference(data, host)}${data.is_admin ? html` ${warned('as a Cluster Admin')}` : ''}`,
  },
  removed_user: { label: 'User deleted', severity: 'notice', what: username },
  reset_user_login_attempts: { label: 'Login attempts reset', severity: 'info', what: username },
  cleared_banned_ip: { label: 'IP ban cleared', severity: 'notice', what: ({ ip }) => filterChip('ip', ip) },
  view_secure: {
    label: 'Secret value revealed',
    severity: 'notice',
    what: (data, host) => html`${key(data, host)} was read in plain text`,
  },
  modified_version: { label: 'Core version changed', severity: 'critical', what: ({ version }) => code(version) },
  created_ip_range: { label: 'Local device range added', severity: 'info', what: range },
  removed_ip_range: { label: 'Local device range removed', severity: 'info', what: range },
  created: { label: 'System key created', severity: 'info', onlyWhen: 'settings_key', what: key },
  removed: { label: 'System key removed', severity: 'notice', onlyWhen: 'settings_key', what: key },
}

export function eventOf({ event, type }: Row): AuditEvent | undefined {
  const name = textOf(event)
  const known = Object.hasOwn(AUDIT_EVENTS, name) ? AUDIT_EVENTS[name] : undefined
  return known?.onlyWhen && known.onlyWhen !== type ? undefined : known
}
