import type { Blueprint, Block } from '../blueprints/records'
import type { Cluster } from '../cluster'
import type { Job } from '../resources/queue'
import { DAY, HOUR, MINUTE } from '../store'

const CLIENT = {
  user: { firstname: 'Robin', lastname: 'Vale', username: 'demo' },
  agent: { family: 'Chrome', major: '143', minor: '0', patch: '0', os: { family: 'Linux' } },
}
const SESSION = { access_token: '1-not-a-real-session', user: 'demo' }

export function seedQueue({ store }: Cluster): void {
  const jobs = store.collection<Job>('queue')
  const random = store.random('queue')
  const blocks = store.collection<Block>('blueprintactions').all()
  const blueprintOf = (title: string) =>
    store
      .collection<Blueprint>('blueprints')
      .all()
      .find((one) => one.title === title)?._meta.guid
  const callIn = (title: string) => {
    const block = blocks.find((one) => one.blueprint_title === title && one.type === 'function_custom_execute')
    return { blueprint_guid: blueprintOf(title), guid: block?._meta.guid }
  }

  const seed = (state: Job['state'], queue_title: string, ago: number, payload: object, more: Partial<Job> = {}) =>
    jobs.seed(
      {
        state,
        service: 'blueprints',
        request: 'run-function',
        from: 'blueprint',
        created_by_host: 'node-1',
        hostname: 'node-2',
        run_on: store.ago(ago),
        running: state === 'executing',
        claimed: state !== 'pending',
        metadata: { queue_title },
        raw_payload: JSON.stringify(payload),
        ...more,
      },
      { created: store.ago(Math.max(ago, 0) + 30) },
    )

  const intake = callIn('Order intake')
  const reports = `blueprint/run-function/${blueprintOf('Night reports')}`
  seed('executing', 'Rebuild the price list', 70, { ...callIn('Price rules'), client: CLIENT, auth: SESSION })
  seed('failed', 'Send invoice 20418', 3 * HOUR, { ...intake, client: CLIENT }, { running_time: 61_200 })
  seed('pending', 'Remind customers of open carts', -25 * MINUTE, intake)
  seed('scheduled', 'Nightly stock report', -6 * HOUR, { function: {} }, { from: reports })
  const work = ['Print a return label', 'Update stock of a supplier', 'Mail an order confirmation']
  for (let i = 0; i < 40; i++) {
    const running_time = Math.round(random() ** 4 * 9000)
    seed('executed', random.pick(work), Math.round((i + random()) * HOUR), intake, { running_time })
  }
  const plain = { metadata: {}, service: 'mail', request: 'send', raw_payload: 'to=orders&cut', hostname: undefined }
  seed('executed', '', 90 * MINUTE, {}, { ...plain, running_time: 0 })
  seed('failed', 'Older than the page shows', 5 * DAY, intake, { running_time: 700 })
}
