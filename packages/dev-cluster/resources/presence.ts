import type { Call, Resource } from '../routes'
import { recordIn } from '../routes'
import { fullName } from '../rights'

interface Member {
  websocket_id: string
  user_guid: string
  name: string
  firstname?: string
  lastname?: string
  username: string
  _meta: { updated: number }
}

/** Who has which blueprint open, and what their windows tell each other. */
export const presence: Resource = ({ store, channels, onEnd }) => {
  const open = new Map<string, Map<string, Member>>()
  const channel = (blueprint: string) => `blueprintactions:updates:${blueprint}`

  const identity = ({ user, websocketId }: Call) => ({
    websocket_id: websocketId,
    user_guid: user._meta.guid,
    name: fullName(user),
    firstname: user.firstname,
    lastname: user.lastname,
    username: user.username,
  })

  function leave(blueprint: string, websocketId: string): void {
    const member = open.get(blueprint)?.get(websocketId)
    if (!member) return
    open.get(blueprint)?.delete(websocketId)
    const { _meta, ...message } = member
    channels.publish(channel(blueprint), 'user-left', message, websocketId)
  }

  onEnd(channels.onClose((websocketId) => open.forEach((_, blueprint) => leave(blueprint, websocketId))))

  return {
    'POST blueprintactions/users/join/:guid': (call) => {
      const blueprint = call.params.guid!
      const message = identity(call)
      if (!open.has(blueprint)) open.set(blueprint, new Map())
      open.get(blueprint)!.set(call.websocketId, { ...message, _meta: { updated: store.seconds() } })
      channels.publish(channel(blueprint), 'user-joined', message, call.websocketId)
      return {}
    },
    'POST blueprintactions/users/leave/:guid': (call) => {
      leave(call.params.guid!, call.websocketId)
      return {}
    },
    'GET blueprintactions/users/list/:guid': ({ params }) => ({
      members: [...(open.get(params.guid!)?.values() ?? [])],
    }),
    'POST blueprintactions/realtime/:guid': (call) => {
      const blueprint = call.params.guid!
      const { event, message, target_websocket_id } = recordIn(call)
      const member = open.get(blueprint)?.get(call.websocketId)
      if (member) member._meta.updated = store.seconds()
      const signed = { ...(message as object), ...identity(call) }
      const target = target_websocket_id === undefined ? {} : { target_websocket_id }
      channels.publish(channel(blueprint), String(event), signed, call.websocketId, target)
      return {}
    },
  }
}
