import { address } from '#components/format/address'
import { listOf, numberOf, type Row } from '#components/format/row'
import { Format } from '#core/text/format'
import { html, type Markup } from '#core/text/html'
import { textOf } from '#libs/values'

// The pieces that the cells of both lists are made of. A piece is empty if the entry lacks its value.

export type Fragment = Markup | ''

/** A number of requests in one hour that nobody makes by hand. */
const MANY = 100

export const code = (value: unknown): Fragment => (textOf(value) ? html`<code>${value}</code>` : '')
export const muted = (value: unknown): Fragment => (textOf(value) ? html`<bdi class="faint">${value}</bdi>` : '')
/** A value within a sentence. Whatever it holds, the words around it are read in the usual direction. */
export const plain = (value: unknown): Fragment => (textOf(value) ? html`<bdi>${value}</bdi>` : '')
export const warned = (text: string): Markup => html`<span class="is-warn">${text}</span>`

/** A value that filters the list when it is pressed; `field` is a name or an alias of the list's search. */
export function filterChip(field: string, value: unknown): Fragment {
  const text = textOf(value)
  if (!text) return ''
  const title = `Filter on ${field}:${text}`
  return html`<button
    type="button"
    class="filter"
    data-filter-field="${field}"
    data-filter-value="${text}"
    title="${title}"
  >
    <code>${text}</code>
  </button>`
}

/** The type of a block, and a link to the block itself. */
export function blockReference({ action_type, action_guid, blueprint_guid }: Row, host: string): Fragment {
  const chip = filterChip('action', action_type)
  if (!textOf(action_guid) || !textOf(blueprint_guid)) return chip
  const page = address`/${host}/blueprints/view/${blueprint_guid}?action_guid=${action_guid}`
  return html`${chip || html`<code>block</code>`} <a href="${page}">open in studio</a>`
}

export function userReference({ user_guid, username }: Row, host: string): Fragment {
  if (!textOf(user_guid)) return plain(username)
  return html`<a href="${address`/${host}/users/view/${user_guid}`}">${textOf(username) || 'user'}</a>`
}

export const settingsLink = (text: string, host: string): Markup =>
  html`<a href="${address`/${host}/node-settings`}">${text}</a>`

export const usersLink = (text: string, host: string): Markup =>
  html`<a href="${address`/${host}/users/overview`}">${text}</a>`

/** The entries as code, with a word between them. */
export const anyOf = (entries: unknown): Markup[] =>
  listOf(entries)
    .map(code)
    .filter(Boolean)
    .map((entry, at) => html`${at > 0 ? muted(' or ') : ''}${entry}`)

export function countBadge(value: unknown): Fragment {
  const count = numberOf(value)
  if (!Number.isFinite(count) || count <= 1) return ''
  return html`<span class="badge ${count >= MANY ? 'warn' : ''}" title="Occurrences in this hour">×${count}</span>`
}

export function timeWindow({ first_seen, last_seen }: Row): Fragment {
  const [first, last] = [numberOf(first_seen), numberOf(last_seen)]
  if (!first || !last || first === last) return ''
  return html`<p class="faint">${Format.dateTime(first)} → ${Format.dateTime(last)}</p>`
}

/** The name of whoever did it. Without one it was the cluster itself. */
export function actorChip({ name, username }: Row): Fragment {
  return filterChip('who', name) || filterChip('username', username) || muted('system')
}
