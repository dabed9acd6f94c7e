import { inviteInes, type Colleague } from '../colleague'
import type { Resource } from '../routes'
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
export const presence: Resource = (cluster) => {
  const { store, channels, onEnd } = cluster
  const open = new Map<string, Map<string, Member>>()
  const channel = (blueprint: string) => `blueprintactions:updates:${blueprint}`

  const identity = ({ user, websocketId }: Colleague) => ({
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

  /** Passes a message on with its sender filled in: what the sender wrote there does not count. */
  function relay(blueprint: string, who: Colleague, event: string, message: unknown, target?: object): void {
    channels.publish(channel(blueprint), event, { ...(message as object), ...identity(who) }, who.websocketId, target)
  }

  onEnd(channels.onClose((websocketId) => open.forEach((_, blueprint) => leave(blueprint, websocketId))))
  const inesIn = inviteInes(cluster, (...said) => relay(said[0], said[1], 'user-position-update', said[2]))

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
    'GET blueprintactions/users/list/:guid': ({ params }) => {
      const ines = inesIn(params.guid!)
      const members = [...(open.get(params.guid!)?.values() ?? [])]
      return { members: ines ? [...members, { ...identity(ines.who), _meta: { updated: ines.updated } }] : members }
    },
    'POST blueprintactions/realtime/:guid': (call) => {
      const blueprint = call.params.guid!
      const { event, message, target_websocket_id } = recordIn(call)
      const member = open.get(blueprint)?.get(call.websocketId)
      if (member) member._meta.updated = store.seconds()
      relay(blueprint, call, String(event), message, target_websocket_id === undefined ? {} : { target_websocket_id })
      return {}
    },
  }
}
