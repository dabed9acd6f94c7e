import { ClusterRest } from '#core/cluster/cluster-rest'
import { isDesktop } from '#core/window/desktop'
import { Logger } from '#core/events/logger'
import { copyText } from '#components/copy-text'
import type { Foundation } from '../../ground/foundation'
import type { Remote } from '../../together/remote/remote'

export type CopyLinkOptions = Pick<Foundation, 'notify' | 'selection' | 'state'> & {
  remote: Pick<Remote, 'canvasSelectedGuids'>
}

const log = new Logger('BlueprintView')

/** An address that opens the blueprint, and leads to a block if one is named. */
export function linkTo(host: string, guid: string, block?: string): string {
  const path = `/${host.toLowerCase()}/blueprints/view/${encodeURIComponent(guid)}`
  return (isDesktop() ? 'kelm:/' : location.origin) + path + (block ? `?a=${encodeURIComponent(block)}` : '')
}

export const createCopyLink = ({ notify, selection, state, remote }: CopyLinkOptions) =>
  async function copyBlueprintLink(): Promise<void> {
    if (!state.blueprint || state.is_canvas) return
    // The link leads to a selected block, or else to one that an agent has pointed out.
    const [block] = [...selection.activeActions, ...remote.canvasSelectedGuids.value]
    const link = linkTo(ClusterRest.customHost, state.blueprint._meta.guid, block)
    if (!(await copyText(link))) return log.warn('could not write the link to the clipboard')
    const text = block ? 'Blueprint, focused on the selected block.' : 'Blueprint.'
    notify({ title: 'Link copied', text, tone: 'green', seconds: 3 })
  }
