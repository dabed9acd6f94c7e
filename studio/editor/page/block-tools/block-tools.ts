import { Logger } from '#core/events/logger'
import { openRecordAddress } from '#core/text/record-address'
import { isObject } from '#libs/values'
import { copyText } from '#components/copy-text'
import type { Controls } from '../../block/controls'
import type { Drafts } from '../../edits/drafts/drafts'
import { cleanForWrite } from '../../model/read-block'
import { notifyRefusal } from '../../edits/drafts/refusal-notice'
import type { Finder } from '../../tools/finder/finder'
import { referenceOf } from '../../tools/finder/references'
import type { Foundation } from '../../ground/foundation'
import { createLifetime } from '#core/events/lifetime'
import type { ActionRecord } from '../../model/records'
import { endpointAddress, pageAddress, stagingAddress } from './addresses'
import { createFiles } from './files'
import { createGrantAccess } from './grant-access'

export type BlockToolsOptions = Pick<Foundation, 'blocks' | 'cluster' | 'mayEdit' | 'notify'> & {
  types: Pick<Foundation['types'], 'types'>
  drafts: Pick<Drafts, 'updateActionWithData'>
  controls: Pick<Controls, 'commands'>
  tools: { finder: Pick<Finder, 'goToFunction'> }
}

const log = new Logger('BlueprintAction')

/** What a block offers besides its settings: files, its address, accounts elsewhere, and its return after a removal. */
export function createBlockTools(options: BlockToolsOptions) {
  const { blocks, cluster, mayEdit, notify, drafts, controls, tools } = options
  const lifetime = createLifetime()
  const files = createFiles({ ...options, lifetime })

  async function copyURL(block: ActionRecord): Promise<void> {
    const address = endpointAddress(block, blocks.records)
    if (!address) {
      log.warn('copyURL: Could not find connected url')
      return notify({ text: 'This endpoint has no url yet.', tone: 'red' })
    }
    if (await copyText(address)) notify({ text: 'Copied the address.', tone: 'green' })
    else notify({ text: 'The address could not be copied.', tone: 'red' })
  }

  /** Brings a removed block back, once the cluster agrees. */
  async function undoRemoveItem({ _meta: { guid } }: ActionRecord): Promise<void> {
    const block = blocks.records.get(guid)
    if (!block || !mayEdit()) return
    try {
      const body = [cleanForWrite({ ...block, is_removed: false })]
      const answer = await cluster.request('PUT', 'blueprintactions/bulkunsaved', { body })
      if (!isObject(answer) || answer.updated !== 1) throw new Error('The cluster did not store it.')
      const { is_removed: _, ...current } = blocks.records.get(guid) ?? block
      drafts.updateActionWithData({ ...(current as ActionRecord), _meta: { ...block._meta, removed: 0 } })
    } catch (error) {
      notifyRefusal(notify, error, 'The block could not be brought back')
    }
  }

  Object.assign(controls.commands, {
    uploadFile: files.clickFileInput,
    grantAccess: createGrantAccess(options),
    copyURL,
    undoRemoveItem,
    visitURL: (block: ActionRecord) => void openRecordAddress(pageAddress(block)),
    openPage: (block: ActionRecord) => void openRecordAddress(stagingAddress(block)),
    goToFunction(block: ActionRecord) {
      const reference = referenceOf(block, [])
      if (reference) void tools.finder.goToFunction(reference, block._meta.guid)
    },
    openAddress: (_: ActionRecord, address = '') => void openRecordAddress(address),
  })

  return { dispose: lifetime.dispose }
}
