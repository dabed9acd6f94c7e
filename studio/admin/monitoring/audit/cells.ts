import { parseJson } from '#components/changes/stored-values'
import type { Row } from '#components/format/row'
import { excerpt } from '#components/format/texts'
import { html, type Markup } from '#core/text/html'
import { isObject, textOf } from '#libs/values'
import { eventOf, type Severity } from './events'
import { actorChip, countBadge, filterChip, muted, plain, timeWindow, type Fragment } from './fragments'

const DOTS: Record<Severity, string> = {
  critical: 'var(--bad-solid)',
  warn: 'var(--warn-solid)',
  notice: 'var(--info-solid)',
  info: 'var(--text-faint)',
}

const LONGEST_URL = 110

/** The details of an event, which some nodes send as text. */
export function eventData({ data, payload }: Row): Row {
  if (isObject(data)) return data
  const parsed = parseJson(payload)
  return isObject(parsed) ? parsed : {}
}

const withDetails = (lead: Markup, details: readonly Fragment[]): Markup =>
  details.some(Boolean)
    ? html`${lead}
        <div class="details">${details}</div>`
    : lead

/** The cell of an audited event: what it was, who did it, where, and what to do about it. */
export function eventCell(entry: Row, host: string): Fragment {
  const name = textOf(entry.event)
  if (!name) return ''
  const event = eventOf(entry)
  const data = eventData(entry)
  const severity = event?.severity ?? 'info'
  const dot = html`<span
    class="dot"
    style="--dot: ${DOTS[severity]}"
    role="img"
    aria-label="${severity}"
    title="${severity}"
  ></span>`
  const lead = html`<div class="lead">
    ${event ? dot : ''} <strong>${event?.label ?? plain(name)}</strong> ${countBadge(data.count)}
  </div>`
  const lines: [label: string, content: Fragment][] = [
    ['What', event?.what(data, host) ?? ''],
    ['Who', actorChip(entry)],
    ['Where', event?.where?.(data, host) ?? ''],
    ['Fix', event?.fix?.(data, host) ?? ''],
  ]
  const told = lines
    .filter(([, content]) => content)
    .map(
      ([label, content]) =>
        html`<p><span class="label is-${label.toLowerCase()}">${label}</span> <span>${content}</span></p>`,
    )
  return withDetails(lead, [...told, timeWindow(data)])
}

/** The cell with the destination of one block's requests in one hour. */
export function destinationCell(entry: Row): Fragment {
  const url = textOf(entry.url)
  if (!url) return ''
  const lead = html`<div class="lead">
    <bdi title="${url}">${excerpt(url, LONGEST_URL)}</bdi> ${countBadge(entry.count)}
  </div>`
  const isSample = Number(entry.count) > 1
  const sample = html`<p>${muted('sample URL — grouped by host')} ${filterChip('host', entry.host)}</p>`
  return withDetails(lead, [isSample ? sample : '', timeWindow(entry)])
}
