import { isObject, textOf } from '#libs/values'
import { shallowReactive, watch } from 'vue'
import type { Foundation } from '../../ground/foundation'
import type { Lifetime } from '#core/events/lifetime'
import type { PinEnd } from '../../model/records'
import type { Pickers } from '../../pickers/pickers'
import type { MirroredFlow } from '../../pickers/add-block/add-block'
import type { Channel, Handler } from './channel'
import type { Fields } from './sessions'

export interface SharedPickersOptions extends Pick<Foundation, 'blocks' | 'cluster' | 'shapes'> {
  popups: { addBlock: Pick<Pickers['addBlock'], 'flow' | 'pickerState'> }
  channel: Pick<Channel, 'tell'>
  lifetime: Lifetime
  userGuid(): string
}

/** The longest search text that is accepted, since every window searches for it. */
const LONGEST = 100

/** Shows the open picker for a new block in all windows. */
export function createSharedPickers(options: SharedPickersOptions) {
  const {
    blocks,
    cluster,
    shapes,
    popups: { addBlock },
    channel,
    lifetime,
    userGuid,
  } = options
  const flows = shallowReactive(new Map<string, MirroredFlow>())

  function publish(): void {
    const { end, at, button, beside } = addBlock.flow.value!
    channel.tell('flow', {
      action_guid: beside,
      pin: end ? { id: end.pin.id, type: end.pin.type } : { id: '', type: '' },
      method: end?.method ?? '',
      user: end ? userGuid() : null,
      ...at,
      button,
      ...addBlock.pickerState.value,
      websocket_id: cluster.websocket_id,
    })
  }
  lifetime.own(
    watch([addBlock.flow, addBlock.pickerState], ([now], [before]) => {
      if (now) publish()
      else if (before) channel.tell('cancelflow', {})
    }),
  )

  /** The pin to which a message refers, as this window knows it. */
  function endOf({ action_guid, method, pin }: Fields): PinEnd | null {
    const action = blocks.records.get(textOf(action_guid))
    if (!action || !isObject(pin) || (method !== 'in' && method !== 'out')) return null
    const own = shapes.of(action._meta.guid)[method].find(({ id }) => String(id) === String(pin.id))
    return own ? { action, pin: own, method, type: own.type } : null
  }

  const broadcastFlow: Handler = (message, from) => {
    const { x, y, search, item } = message
    if (typeof x !== 'number' || typeof y !== 'number') return
    const before = flows.get(from)
    const isSame = before?.at.x === x && before.at.y === y
    const opened = isSame ? before : { end: endOf(message), at: { x, y }, beside: textOf(message.action_guid) }
    flows.set(from, { ...opened, search: textOf(search).slice(0, LONGEST), item: typeof item === 'number' ? item : -1 })
  }

  return {
    flows: flows as ReadonlyMap<string, MirroredFlow>,
    broadcastFlow,
    drop: (id: string) => void flows.delete(id),
  }
}
