import type { Block } from '../blueprints/records'
import type { Cluster } from '../cluster'
import type { Hint } from '../resources/hints'
import { DAY, HOUR, MINUTE } from '../store'

export function seedHints({ store }: Cluster): void {
  const hints = store.collection<Hint>('hints')
  const blocks = store.collection<Block>('blueprintactions')
  const placeOf = (type: string) => {
    const block = blocks.all().find((one) => one.type === type)
    return block && { action_guid: block._meta.guid, blueprint_guid: block.blueprint_guid }
  }
  const caller = placeOf('function_custom_execute')
  const action_guid = caller?.action_guid
  const loop = { service: 'functions', ...caller, from: 'function_custom_execute', function_guid: action_guid }
  const heavy = { service: 'queue', ...placeOf('schedule_repeating_event'), size: 2_310_442 }
  const failed = { service: 'storage', storage: 'parcels', ...placeOf('function_update_document') }

  const rows: [seconds: number, hint: Hint, resolved?: number][] = [
    [
      40 * MINUTE,
      {
        warning_type: 'infinite_loop',
        count: 3,
        action_guid,
        function_guid: action_guid,
        payload: JSON.stringify(loop),
      },
    ],
    [5 * HOUR, { warning_type: 'huge_payload', count: 1, payload: JSON.stringify(heavy) }],
    [2 * DAY, { warning_type: 'all_updates_failed', count: 12, payload: JSON.stringify(failed) }, DAY],
  ]
  for (const [seconds, hint, resolved] of rows) {
    hints.seed(hint, { created: store.ago(seconds), removed: resolved ? store.ago(resolved) : 0 })
  }
}
