import { Logger } from '#core/events/logger'
import { isObject, messageOf } from '#libs/values'
import { shallowReactive } from 'vue'
import { guidOf, listOf, numberOf, valueAt } from '../../format/row'
import { counted } from '../../format/texts'
import type { Row } from '../types'

interface Activity {
  total: number
  counts: readonly number[]
}

const HOURS = 48
const NONE: Activity = { total: 0, counts: [] }

const log = new Logger('Advanced Table')

/** The number of recent requests to each blueprint of the list. A blueprint is asked for only once. */
export function createRowActivity({ ask }: { ask(body: object): Promise<unknown> }) {
  const activity = shallowReactive({
    activityByGuid: new Map<string, Activity>() as ReadonlyMap<string, Activity>,
    /** True after a failure: the cluster is not asked again. */
    activityUnavailable: false,

    async loadRowActivity(rows: readonly Row[]): Promise<void> {
      if (activity.activityUnavailable) return
      const isNew = (guid: string) => guid && !activity.activityByGuid.has(guid) && !asked.has(guid)
      const guids = [...new Set(rows.map(guidOf).filter(isNew))]
      if (!guids.length) return
      for (const guid of guids) asked.add(guid)
      try {
        const reply = await ask({ blueprint_guids: guids, hours: HOURS })
        const found = isObject(reply) && isObject(reply.blueprints) ? reply.blueprints : {}
        const loaded = guids.map((guid) => [guid, activityOf(found[guid])] as const)
        activity.activityByGuid = new Map([...activity.activityByGuid, ...loaded])
      } catch (error) {
        log.warn('Unable to load blueprint activity due to', messageOf(error))
        activity.activityUnavailable = true
      }
    },

    rowActivityValues: (row: Row): readonly number[] => of(row).counts,

    rowActivityLabel(row: Row): string {
      const { total } = of(row)
      return `${total ? counted(total, 'request') : 'No requests'} in the last ${HOURS} hours`
    },
  })

  const asked = new Set<string>()
  const of = (row: Row) => activity.activityByGuid.get(guidOf(row)) ?? NONE
  return activity
}

function activityOf(found: unknown): Activity {
  if (!isObject(found)) return NONE
  const counts = listOf(found.buckets).map((bucket) => numberOf(valueAt(bucket, 'count')))
  return { total: numberOf(found.total), counts }
}
