import { Logger } from '#core/events/logger'
import { isObject, messageOf } from '#libs/values'
import type { Cluster } from '../../ground/cluster'
import type { BlueprintRecord } from '../../model/records'
import type { EditorState } from '../../ground/state'

const log = new Logger('BlueprintView')

/** The notice that somebody else removed the blueprint. What is on the canvas stays to be seen. */
export const REMOVED = {
  id: 'blueprint-removed',
  text: 'This blueprint was removed. Restore it to go on working here.',
  tone: 'red',
  seconds: 0,
} as const

export async function getBlueprint({ request }: Pick<Cluster, 'request'>, guid: string, production: boolean) {
  const answer = await request('GET', `blueprints/${encodeURIComponent(guid)}`, { query: { production } })
  if (!isObject(answer) || !isObject(answer._meta)) throw new Error('The cluster sent no blueprint')
  return { ...answer, tags: Array.isArray(answer.tags) ? answer.tags : [] } as unknown as BlueprintRecord
}

/** Reads settings of the cluster that the editor can do without. */
export async function readClusterSettings({ request }: Pick<Cluster, 'request'>, state: EditorState): Promise<void> {
  const events = request('GET', '_system/blueprintactions/system/events').then((answer) => {
    if (isObject(answer) && Array.isArray(answer.events)) state.buttonActivationEvents = answer.events
  })
  const must = [{ terms: { 'label.keyword': ['timezone'] } }, { term: { simulating: { value: false } } }]
  const body = { limit: 1, bool: { must } }
  const timezone = request('POST', '_system/system_key_value/search', { body }).then((answer) => {
    const [setting] = Array.isArray(answer) ? answer : []
    if (isObject(setting) && typeof setting.value === 'string') state.timezone = setting.value
  })
  await Promise.all([
    events.catch(() => {}),
    timezone.catch((error) => log.error('getBlueprint: Could not find system settings', messageOf(error))),
  ])
}
