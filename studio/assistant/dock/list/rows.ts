import { clusterColor } from '#libs/cluster-color'
import type { ConversationSummary, OverviewGroup } from '#libs/assistant/conversations'

const HOUR = 60
const DAY = 24 * HOUR

export const titleOf = ({ title }: Pick<ConversationSummary, 'title'>): string => title || 'New conversation'

/** How long ago something was, as a row has room for it. Dates are written as the computer's locale has them. */
export function ago(time: number, now: number): string {
  const minutes = Math.round((now - time) / 60_000)
  if (minutes < 1) return 'now'
  if (minutes < HOUR) return `${minutes} min`
  if (minutes < DAY) return `${Math.round(minutes / HOUR)} h`
  if (minutes < 2 * DAY) return 'yesterday'
  return new Date(time).toLocaleDateString(undefined, { day: 'numeric', month: 'short' })
}

export function matching(conversations: readonly ConversationSummary[], search: string): ConversationSummary[] {
  const wanted = search.trim().toLocaleLowerCase()
  return conversations.filter((one) => titleOf(one).toLocaleLowerCase().includes(wanted))
}

/** A cluster's conversations in the list of the Assistant's own window. */
export interface ShownGroup {
  host: string
  label: string
  color: string
  conversations: ConversationSummary[]
}

interface Overview {
  groups: readonly OverviewGroup[]
  /** This page's cluster, with conversations that are fresher than the overview's. */
  own: Omit<OverviewGroup, 'name'>
  search: string
}

export function shownGroups({ groups, own, search }: Overview): ShownGroup[] {
  const isListed = groups.some(({ host }) => host === own.host)
  // Each cluster keeps its place on all clusters' pages: a switch moves no other one under the pointer.
  return (isListed ? groups : [{ ...own, name: '' }, ...groups])
    .map((group) => (group.host === own.host ? { ...group, ...own } : group))
    .map(({ host, name, color, conversations }) => ({
      host,
      label: name || host,
      color: color || clusterColor(host).color,
      conversations: matching(conversations, search),
    }))
    .filter(({ conversations }) => !search.trim() || conversations.length > 0)
}
