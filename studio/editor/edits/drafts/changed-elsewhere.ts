import { ClusterRest } from '#core/cluster/cluster-rest'
import { notifyEvent } from '#core/window/desktop'
import type { Foundation } from '../../ground/foundation'

/** Tells an operator who is in another window that somebody works on this blueprint. */
export const createChangedElsewhere = ({ notify, people, state }: Pick<Foundation, 'notify' | 'people' | 'state'>) =>
  async function changedElsewhere(name: string): Promise<void> {
    const title = String(state.blueprint?.title || state.blueprint?.name || 'Blueprint')
    const body = `Changed by ${people.nameOf(name)} while open in your window.`
    const event = { type: 'blueprint-changed', host: ClusterRest.customHost, title, body, count: 0, critical: false }
    const result = await notifyEvent(event)
    const isSeen = result ? result.delivered || result.throttled || result.suppressed : document.hasFocus()
    if (!isSeen) notify({ title, text: body, tone: 'yellow', seconds: 5 })
  }
