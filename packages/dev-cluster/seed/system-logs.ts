import type { Cluster } from '../cluster'
import type { SystemLog, SystemThread } from '../resources/system-logs'
import { DAY, HOUR, MINUTE } from '../store'

const COUNT = 200
const LOGGED: readonly SystemLog[] = [
  { fn: 'storage.refresh', message: 'Index of orders refreshed in 212 ms' },
  {
    fn: 'queue.claim',
    message: 'Worker 3 gave a job back: its blueprint was saved while it waited for its turn in the queue',
  },
  { fn: 'mail.send', message: 'Mail to 1 receiver was taken by the mail service' },
  { fn: 'http.serve', message: 'A request took longer than 10 s: POST /orders' },
  { fn: 'cron.run' },
]
const CRASH: SystemLog = {
  fn: 'blueprints.run',
  message: 'A worker ended and was started again:\nout of memory while reading 61,000 rows of order_lines',
  information: { term_build_string: 'core 20.4.1 (9f3c1a7be20d)\n  worker 5, 2,048 MB\n  uptime 11 d 4 h' },
}

export function seedSystemLogs({ store }: Cluster): void {
  const logs = store.collection<SystemLog>('systemlogs')
  const threads = store.collection<SystemThread>('systemthreads')
  const random = store.random('system logs')

  for (let i = COUNT - 1; i > 0; i--) {
    const isCrash = i === 2
    const entry = isCrash ? CRASH : random.pick(LOGGED)
    const node = isCrash ? 'node-2' : random.pick(['node-1', 'node-1', 'node-2', undefined])
    const created = store.ago(Math.round(i * 35 * MINUTE * random()) + i * MINUTE)
    logs.seed({ ...entry, node, machine: node && `${node}.haldenmoss.example` }, { created })
  }
  logs.seed({ message: 'Started', node: 'node-3', machine: 'node-3.haldenmoss.example', fn: 'main' })

  for (const [i, name] of ['Storage indexer', 'Queue of node-1', 'Mail sender'].entries()) {
    const times = { created: store.ago((12 - i) * DAY), updated: store.ago(i * MINUTE) }
    threads.seed({ name, node: `node-${(i % 2) + 1}`, state: 'running', last_activity: store.ago(i * HOUR + 5) }, times)
  }
}
