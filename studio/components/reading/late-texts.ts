import { ClusterSocket } from '#core/cluster/cluster-socket'
import { useEvent } from '#core/events/eventhub'
import { Logger } from '#core/events/logger'
import { messageOf, textOf } from '#libs/values'
import { shallowReactive, watch } from 'vue'
import { guidOf, recordsIn } from '../format/row'

const log = new Logger('Late texts')

/**
 * Reads one field of records that a list knows by guid only. The list doesn't wait for it: until the cluster has
 * answered, a text is empty. A record without a text is called by its guid.
 */
export function useLateTexts(path: string, field: string, guids: () => readonly string[]): (guid: string) => string {
  const texts = shallowReactive(new Map<string, string>())
  const asked = new Set<string>()

  async function look(): Promise<void> {
    const wanted = [...new Set(guids())].filter((guid) => guid && !asked.has(guid))
    if (!wanted.length) return
    for (const guid of wanted) asked.add(guid)
    const terms = { '_meta.guid.keyword': wanted }
    const body = { fields: [field], bool: { must: [{ terms }] }, request_cache: true, limit: -1 }
    const found = new Map<string, string>()
    try {
      const answer = await ClusterSocket.request('POST', `${path}/search`, { body })
      for (const row of recordsIn(answer)) found.set(guidOf(row), textOf(row[field]))
    } catch (error) {
      log.warn(`Could not read the ${field} of ${path} due to`, messageOf(error))
      for (const guid of wanted) asked.delete(guid)
    }
    for (const guid of wanted) texts.set(guid, found.get(guid) || guid)
  }

  watch(guids, look, { immediate: true })
  useEvent('site:online', look)
  return (guid) => texts.get(guid) ?? ''
}

export const useBlueprintTitles = (guids: () => readonly string[]): ((guid: string) => string) =>
  useLateTexts('blueprints', 'title', guids)
