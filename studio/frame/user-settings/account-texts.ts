import { textOf } from '#libs/values'
import type { UserRecord } from '#core/session/auth'

export function initialsOf(user: UserRecord | null): string {
  if (!user) return ''
  const names = [user.firstname, user.lastname].map((name) => textOf(name).trim()).filter(Boolean)
  const letters = names.length ? names.map((name) => [...name][0]) : [...textOf(user.username).trim()].slice(0, 2)
  return letters.join('').toUpperCase()
}

export function displayNameOf(user: UserRecord | null): string {
  if (user?.firstname && user.lastname) return `${user.firstname} ${user.lastname}`
  return user?.username ?? ''
}

export function profileLink(user: UserRecord | null, host: string): string | null {
  const guid = user?._meta?.guid
  return guid && host ? `/${host}/users/view/${encodeURIComponent(guid)}` : null
}

/** The cluster's own page for passwords and two-factor sign-in. */
export function securityHref(host: string): string {
  if (host === 'localhost') return 'http://localhost:8000/security'
  return /^https?:\/\//.test(host) ? `${host}/security` : `https://${host}/security`
}
