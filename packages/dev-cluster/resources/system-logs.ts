import type { Block } from '../blueprints/records'
import { createPastRuns } from '../history/runs'
import { collection, type Resource } from '../routes'
import { HOUR, type Stored } from '../store'

export interface SystemLog {
  message?: string
  node?: string
  machine?: string
  fn?: string
  information?: { term_build_string?: string }
}

export interface SystemThread {
  name: string
  node: string
  state: 'running' | 'stopped'
  /** Unix seconds */
  last_activity: number
}

/** The cluster's records of its own work: logs, threads and storage events. */
export const systemLogs: Resource = ({ store }) => {
  const calls = ['search'] as const
  const blocks = store.collection<Block>('blueprintactions')
  const past = createPastRuns(store)

  /** A storage event with its runs since the start of the hour. */
  function eventOf(block: Stored<Block>): object {
    const { event, storages = [], blueprint_guid, blueprint_title, type, _meta } = block
    const start = past.starts(blueprint_guid).find((one) => one.block === block)
    const now = store.seconds()
    const count_executed = start ? past.of(start, now - (now % HOUR), now).length : 0
    const count_skipped = Math.floor(count_executed / 9)
    return { _meta, event, storages, blueprint_guid, blueprint_title, type, count_executed, count_skipped }
  }

  return {
    ...collection<SystemLog>({
      path: '_system/systemlogs',
      records: store.collection('systemlogs'),
      show: (log) => ({ ...log, timestamp: log._meta.created }),
      calls,
    }),
    ...collection({ path: 'systemthreads', records: store.collection<SystemThread>('systemthreads'), calls }),
    ...collection<Block>({
      path: '_system/storage_events',
      records: { ...blocks, all: () => blocks.all().filter(({ type }) => type === 'storage_event') },
      show: eventOf,
      calls,
    }),
  }
}
