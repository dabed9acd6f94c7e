import type { Block } from '../blueprints/records'
import type { Cluster } from '../cluster'
import { causeOf, requestFor, type Capture } from '../running/captures'
import { createProgram } from '../running/program'
import { MINUTE } from '../store'
import { firstDocuments } from './documents'

const COUNT = 40
const [TRUNCATED, FAILED] = [30, 37]
const BLUEPRINTS = new Set(['Order intake', 'Return labels', 'Invoice mail', 'Stock sync', 'Order processing'])
const STARTS = /^on_startup_register_uri_|^schedule_|^storage_event$/

/** What reached the blueprints during the last day, more of it lately. One request was too large, one failed. */
export function seedReplays({ store, users }: Cluster): void {
  const captures = store.collection<Capture>('blueprintreplays')
  const program = createProgram(store, true)
  const random = store.random('replays')
  const starts = store
    .collection<Block>('blueprintactions')
    .all()
    .filter(({ blueprint_title = '', type = '' }) => BLUEPRINTS.has(blueprint_title) && STARTS.test(type))
    .flatMap((block) => program(block._meta.guid) ?? [])
  const orders = firstDocuments(store, 'orders', COUNT)
  const people = users.all().slice(0, 3)

  for (const [i, order] of orders.entries()) {
    const unit = starts[i % starts.length]!
    const cause = causeOf(unit)
    const web = cause.origin === 'http'
    const { headers, params, query, body } = requestFor(unit, order)
    const request = web
      ? { headers, params, query, body: i === TRUNCATED ? JSON.stringify(body).slice(0, 90) : body }
      : { headers: {}, params: {}, query: {}, body: cause.origin === 'queue' ? { object: order } : {} }
    const user = web ? people[i % 4] : undefined
    const who = user && { username: user.username, user_guid: user._meta.guid }
    captures.seed(
      {
        blueprint_guid: unit.blueprint,
        action_guid: unit.guid,
        ...cause,
        ...who,
        duration_ms: random.int(300, 90_000) / 1000,
        request,
        ...(i === TRUNCATED && { truncated: true }),
        ...(i === FAILED && { error: 'The storage did not answer in time.' }),
      },
      { created: store.ago(Math.round((COUNT - i) ** 1.9 * 1.3 * MINUTE)) },
    )
  }
}
