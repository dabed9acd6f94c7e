import { Logger } from '#core/events/logger'
import { infoOf, isNewInfo } from '#libs/blueprint-info'
import { isObject, messageOf } from '#libs/values'
import type { Foundation } from '../../ground/foundation'
import type { BlueprintRecord } from '../../model/records'

const log = new Logger('BlueprintView')

type InfoOptions = Pick<Foundation, 'blocks' | 'cluster' | 'state' | 'isReadOnly'>

/** Writes the blueprint's summary when it has changed. After a failure the next call does it. */
export const createBlueprintInfo = ({ blocks, cluster, state, isReadOnly }: InfoOptions) =>
  async function updateBlueprint(): Promise<void> {
    const { blueprint } = state
    const value = infoOf(blocks.records.values())
    if (isReadOnly.value || !blueprint || !isNewInfo(value, blueprint.info)) return
    const { guid } = blueprint._meta
    try {
      const body = [{ type: 'set.field', key: 'info', value }]
      const answer = await cluster.request('PUT', `blueprints/apply/${encodeURIComponent(guid)}`, { body })
      if (!isObject(answer) || state.blueprint?._meta.guid !== guid) return
      state.blueprint = { tags: [], ...answer } as unknown as BlueprintRecord
    } catch (error) {
      log.warn("Could not write the blueprint's summary:", messageOf(error))
    }
  }
