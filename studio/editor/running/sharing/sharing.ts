import { say, updatesOf } from '#core/blueprints/blueprint-channel'
import { followChannel } from '#core/cluster/channels'
import type { BroadcastMessage } from '#core/cluster/cluster-socket'
import { Logger } from '#core/events/logger'
import { isObject, messageOf, textOf } from '#libs/values'
import { computed, defineAsyncComponent, shallowRef } from 'vue'
import type { Foundation } from '../../ground/foundation'
import { createLifetime } from '#core/events/lifetime'
import type { Presence } from '../../together/presence/presence'
import type { PresenceSession } from '../../together/presence/sessions'
import type { Running } from '../running'

export interface SharingOptions extends Pick<Foundation, 'cluster' | 'notify' | 'panels' | 'state' | 'username'> {
  presence: Pick<Presence, 'activeSessions' | 'activeUsersList'>
  running: Pick<Running, 'settings' | 'updateSimLocal'>
}

type Fields = Readonly<Record<string, unknown>>

interface Request {
  readonly id: string
  /** The other window, which asks or is asked. */
  readonly who: PresenceSession
}

const ANSWERED_WITHIN_S = 30

const log = new Logger('Simdata Request Modal')

/**
 * Shares test values, which each window has for itself. A window can ask another one for them, and gets them if its
 * operator agrees. The sender is always the one that the cluster names: what a message says about that doesn't count.
 */
export function createSharing(
  { cluster, notify, panels, state, username, presence, running }: SharingOptions,
  follow = followChannel,
) {
  const lifetime = createLifetime()
  const asked = shallowRef<Request | null>(null)
  const secondsLeft = shallowRef(0)
  const incoming = shallowRef<Request | null>(null)
  let countdown: ReturnType<typeof setInterval> | undefined

  const isOwn = (id: string) => id === cluster.websocket_id
  const ownName = () => presence.activeSessions.get(cluster.websocket_id ?? '')?.name ?? username()

  const send = (event: string, { websocket_id }: PresenceSession, message: Fields): Promise<unknown> =>
    say(cluster, state.blueprint!._meta.guid, { event, target_websocket_id: websocket_id, message })

  function cancelRequest(): void {
    clearInterval(countdown)
    asked.value = null
  }
  lifetime.own(cancelRequest)

  function countDown(): void {
    if (--secondsLeft.value > 0) return
    log.info('Request timed out')
    cancelRequest()
  }

  function handleSimdataResponse({ request_id, approved, simdata }: Fields, who: PresenceSession): void {
    if (request_id !== asked.value?.id || who.websocket_id !== asked.value?.who.websocket_id) return
    cancelRequest()
    if (approved !== true || !isObject(simdata))
      return notify({ text: `Request denied by ${who.name}`, tone: 'red', seconds: 3 })
    for (const [key, text] of Object.entries(simdata)) {
      if (typeof text === 'string') running.updateSimLocal(key, text)
    }
    notify({ text: `Simulation data received from ${who.name}`, tone: 'green', seconds: 3 })
  }

  function hear({ event, message, websocket_id, target_websocket_id }: BroadcastMessage): void {
    const who = presence.activeSessions.get(textOf(websocket_id))
    if (!isObject(message) || !who || isOwn(who.websocket_id) || !isOwn(textOf(target_websocket_id))) return
    if (event === 'simdata_request') incoming.value = { id: textOf(message.request_id), who }
    if (event === 'simdata_response') handleSimdataResponse(message, who)
  }
  lifetime.own(follow(() => state.blueprint && updatesOf(state.blueprint._meta.guid), { hear }))

  panels.push({
    component: defineAsyncComponent(() => import('./SimdataRequestModal.vue')),
    shown: () => incoming.value,
  })

  return {
    asked,
    secondsLeft,
    incoming,
    cancelRequest,
    /** Other windows that have this blueprint open. */
    others: computed(() => presence.activeUsersList.value.filter(({ websocket_id }) => !isOwn(websocket_id))),

    requestSimulationData(who: PresenceSession): void {
      cancelRequest()
      const id = `${Date.now()}_${Math.random().toString(36).slice(2, 9)}`
      asked.value = { id, who }
      secondsLeft.value = ANSWERED_WITHIN_S
      countdown = setInterval(countDown, 1000)
      const message = { request_id: id, requester_websocket_id: cluster.websocket_id, requester_name: ownName() }
      send('simdata_request', who, message).catch((error: unknown) => {
        log.error('Failed to send simulation data request', messageOf(error))
        if (asked.value?.id === id) cancelRequest()
      })
    },

    answer(approved: boolean): void {
      if (!incoming.value) return
      const { id, who } = incoming.value
      incoming.value = null
      const values = approved ? { simdata: running.settings.simdata } : {}
      send('simdata_response', who, { request_id: id, approved, ...values, responder_name: ownName() }).catch(
        (error: unknown) => log.error('Failed to send simulation data response', messageOf(error)),
      )
    },
    dispose: lifetime.dispose,
  }
}
