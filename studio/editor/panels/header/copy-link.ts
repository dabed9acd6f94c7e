import { ClusterRest } from '#core/cluster/cluster-rest'
import { isDesktop } from '#core/window/desktop'
import { Logger } from '#core/events/logger'
import { copyText } from '#components/copy-text'
import type { Foundation } from '../../foundation'

const log = new Logger('BlueprintView')

/** An address that opens the blueprint, at the selected block when there is one. */
export function linkTo(host: string, guid: string, block?: string): string {
  const path = `/${host.toLowerCase()}/blueprints/view/${encodeURIComponent(guid)}`
  return (isDesktop() ? 'kelm:/' : location.origin) + path + (block ? `?a=${encodeURIComponent(block)}` : '')
}

export const createCopyLink = ({ notify, selection, state }: Pick<Foundation, 'notify' | 'selection' | 'state'>) =>
  async function copyBlueprintLink(): Promise<void> {
    if (!state.blueprint) return
    const [block] = selection.activeActions
    const link = linkTo(ClusterRest.customHost, state.blueprint._meta.guid, block)
    if (!(await copyText(link))) return log.warn('could not write the link to the clipboard')
    const text = block ? 'Blueprint, focused on the selected block.' : 'Blueprint.'
    notify({ title: 'Link copied', text, tone: 'green', seconds: 3 })
  }
