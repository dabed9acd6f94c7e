import { collection, type Resource } from '../routes'

/** A piece of work that the cluster does later. */
export interface Job {
  state: 'pending' | 'scheduled' | 'executing' | 'executed' | 'failed'
  service: string
  request: string
  from: string
  created_by_host: string
  hostname?: string
  /** Unix seconds */
  run_on: number
  /** Milliseconds */
  running_time?: number
  running_since?: string
  running: boolean
  claimed: boolean
  metadata: { queue_title?: string }
  /** JSON text; its `auth` is the session of whoever made the job. */
  raw_payload: string
}

const REGULAR = 'Shelf sensors'
const TURN_MS = 5000
const REGULAR_KEPT = 50

export const queue: Resource = ({ store, traffic }) => {
  const jobs = store.collection<Job>('queue')

  /** Starts the regular job, or ends it. */
  function takeTurn(): void {
    const own = jobs.all().filter(({ metadata }) => metadata.queue_title === REGULAR)
    const running = own.find(({ state }) => state === 'executing')
    if (running) {
      jobs.replace(running._meta.guid, { ...running, state: 'executed', running: false, running_time: TURN_MS })
      return
    }
    for (const { _meta } of own.slice(0, 1 - REGULAR_KEPT)) jobs.forget(_meta.guid)
    jobs.create({
      state: 'executing',
      service: 'local_devices',
      request: 'read-all',
      from: 'scheduler',
      created_by_host: 'node-1',
      hostname: 'node-1',
      run_on: store.seconds(),
      running: true,
      claimed: true,
      metadata: { queue_title: REGULAR },
      raw_payload: '{"group":"shelves"}',
    })
  }
  traffic.every(() => TURN_MS, takeTurn)

  return collection<Job>({ path: 'queue', records: jobs, calls: ['search', 'get', 'delete'] })
}
