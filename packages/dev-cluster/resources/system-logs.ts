import type { Block } from '../blueprints/records'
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

/** What the cluster tells of its own work. */
export const systemLogs: Resource = ({ store }) => {
  const calls = ['search'] as const
  const blocks = store.collection<Block>('blueprintactions')

  /** Counted from the start of the hour, at a pace that belongs to the block. */
  function eventOf(block: Stored<Block>): object {
    const { event, storages = [], blueprint_guid, blueprint_title, type, _meta } = block
    const pace = Number.parseInt(_meta.guid.slice(0, 3), 16) / HOUR
    const count_executed = Math.floor(pace * (store.seconds() % HOUR))
    const count_skipped = Math.floor(count_executed / 9)
    return { _meta, event, storages, blueprint_guid, blueprint_title, type, count_executed, count_skipped }
  }

  return {
    ...collection({ path: '_system/systemlogs', records: store.collection<SystemLog>('systemlogs'), calls }),
    ...collection({ path: 'systemthreads', records: store.collection<SystemThread>('systemthreads'), calls }),
    ...collection<Block>({
      path: '_system/storage_events',
      records: { ...blocks, all: () => blocks.all().filter(({ type }) => type === 'storage_event') },
      show: eventOf,
      calls,
    }),
  }
}
