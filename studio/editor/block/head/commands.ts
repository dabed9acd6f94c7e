import { openCodeWindow } from '#components/code-editor/code-window'
import { reasonOf } from '#components/form/refusal'
import { guidOf } from '#components/format/row'
import { ClusterRest } from '#core/cluster/cluster-rest'
import { Logger } from '#core/events/logger'
import { messageOf } from '#libs/values'
import type { Foundation } from '../../ground/foundation'
import type { ActionRecord } from '../../model/records'

type CommandsOptions = Pick<Foundation, 'cluster' | 'hub' | 'notify'> & { startRecordingKey(guid: string): void }

const log = new Logger('BlueprintAction')

/** The commands of the lines in a block's head, besides opening popups and changing the block. */
export function createCommands({ cluster, hub, notify, startRecordingKey }: CommandsOptions) {
  const commands: Record<string, (block: ActionRecord, argument?: string) => void> = {
    startRecordingKey: ({ _meta }) => startRecordingKey(_meta.guid),
    showHistory: (block) => hub.emit('bp:historymodal', block),
    showStorageEventTriggers: (action) => hub.emit('modals:blueprints:storage-event-triggers', { action }),
    openCodeEditor: ({ _meta }) => openCodeWindow('codeeditor', _meta.guid),
    openReactEditor: (_, identifier = '') => void openReactEditor(identifier),
    openClusterSettings: () => void window.open(`/${ClusterRest.customHost}/settings`, '_blank'),
  }

  async function openReactEditor(value: string): Promise<void> {
    const body = { bool: { filter: [{ term: { 'component_identifier.keyword': { value } } }] } }
    try {
      const answer = await cluster.request('POST', '_system/react/components/search', { body })
      const [found] = Array.isArray(answer) ? answer : []
      const guid = guidOf(found)
      if (guid) return openCodeWindow('components/editor', guid)
      log.error('Could not edit react component. Guid not found.')
      notify({ text: 'The React component of this block no longer exists.', tone: 'yellow' })
    } catch (error) {
      log.error('Could not find react component to edit due to', messageOf(error))
      notify({ title: 'The React component could not be opened', text: reasonOf(error), tone: 'red' })
    }
  }

  return commands
}
