import { createChannels } from '#core/cluster/channels'
import { createEventhub } from '#core/events/eventhub'
import type { UserRecord } from '#core/session/auth'
import { reactive, shallowReactive, shallowRef } from 'vue'
import { createBlocks } from '../../ground/blocks'
import { createCamera } from '../../canvas/camera'
import type { Moment } from '../../canvas/pointer'
import { createListeners } from '../../ground/listeners'
import { emptyValidationState } from '../../edits/drafts/validation-state'
import { createPeople } from '../../ground/people'
import type { ActionRecord, PinEnd } from '../../model/records'
import { createPresence } from './presence'

type Message = Record<string, unknown>

/** A cluster that only relays messages, and any number of editor windows on its one blueprint. */
export function openCluster(records: readonly ActionRecord[] = []) {
  const hubs = new Map<string, ReturnType<typeof createEventhub>>()
  const people = new Map<string, Message>()
  const members = new Map<string, Message>()
  const calls: string[] = []
  let connections = 0

  function relay(from: string, event: string, message: object = {}): void {
    const item = { event, websocket_id: from, message: { ...message, ...people.get(from), websocket_id: from } }
    for (const hub of hubs.values()) hub.emit('broadcast', item)
  }

  function openWindow(username: string) {
    const hub = createEventhub()
    const { followChannel } = createChannels({
      hub,
      socket: { subscribe: async () => {}, unsubscribe: async () => {} },
    })
    const user: UserRecord = {
      username,
      firstname: username.toUpperCase(),
      lastname: 'X',
      _meta: { guid: `guid-${username}` },
    }
    const link = { isConnected: false, websocket_id: '' }
    /** Names by which the cluster has called the operator. */
    const names: unknown[] = []
    const blocks = createBlocks()
    /** The blocks as the cluster has them, where that was heard. */
    const stored = new Map<string, ActionRecord>()
    blocks.put(records)

    async function request(method: string, path: string, { body }: { body?: Message } = {}): Promise<unknown> {
      const { websocket_id: id } = link
      const what = path.split('/')[path.includes('/users/') ? 2 : 1]!
      calls.push(`${username} ${what === 'realtime' ? String(body!.event) : what}`)
      if (what === 'list') return { members: [...members.values()] }
      if (what === 'join')
        members.set(id, { ...people.get(id), websocket_id: id, _meta: { updated: Date.now() / 1000 } })
      if (what === 'leave') members.delete(id)
      relay(
        id,
        what === 'realtime' ? String(body!.event) : `user-${what === 'join' ? 'joined' : 'left'}`,
        body?.message as object,
      )
      return {}
    }

    function connect(): void {
      const before = link.websocket_id
      const id = (link.websocket_id = `socket${++connections}`)
      link.isConnected = true
      hubs.set(id, hub)
      people.set(id, { user_guid: user._meta!.guid, name: `${user.firstname} X`, username, firstname: user.firstname })
      hub.emit('connection:socket:changed', before || undefined, id)
    }

    const state = shallowReactive({
      blueprint: { _meta: { guid: 'bp' } },
      isLoading: true,
      loadError: '',
      is_canvas: false,
      isPast: false,
    })
    const moved = createListeners<[at: Moment]>()
    const writing = createListeners()
    const pointer = { last: null as Moment | null, isHeld: false, onMove: moved.add }
    const stage = { size: { width: 1600, height: 900, ratio: 1 }, redraw() {} }
    const shape = { width: 200, settings: [], in: [], out: [] }
    const drawn = new Map(records.map(({ _meta }) => [_meta.guid, { x: 0, y: 0, shape }]))
    const canvas = { camera: createCamera(), pointer, stage, scene: { blocks: drawn }, band: shallowRef(null) }
    const dragged = shallowRef<PinEnd | null>(null)
    const popups = { addBlock: { flow: shallowRef(null), pickerState: shallowRef(null) } }
    const cluster = {
      request,
      get websocket_id() {
        return link.websocket_id
      },
    }
    connect()
    const validation = reactive(emptyValidationState())
    const presence = createPresence(
      {
        cluster,
        hub,
        state,
        blocks,
        drafts: { storedCopy: (guid: string) => stored.get(guid), onWrite: writing.add, validation },
        people: createPeople(),
        popups,
        colors: () => ({}),
        shapes: {},
        wiring: { dragged },
        canvas: { ...canvas, gestures: [], overlays: [], layers: [] },
      } as never,
      {
        user: () => user,
        isConnected: () => link.isConnected,
        followChannel,
        noteName: (member) => void names.push(member.username),
      },
    )
    state.isLoading = false

    return {
      presence,
      state,
      blocks,
      stored,
      validation,
      connect,
      popups,
      dragged,
      names,
      id: () => link.websocket_id,
      rename: (name: string) => void Object.assign(people.get(link.websocket_id)!, { username: name }),
      /** Edits go to the cluster, whoever made them. */
      write: writing.tell,
      tell: (event: string, message: object) => relay(link.websocket_id, event, message),
      people: () => presence.activeUsersList.value.map(({ username }) => username).sort(),
      point(x: number, y: number): void {
        pointer.last = { point: { x, y }, place: { x, y }, event: new Event('pointermove') as PointerEvent }
        moved.tell(pointer.last)
      },
      /** Cuts the connection. The others don't hear of it, and neither does the cluster unless it notices. */
      lose({ isNoticed = false } = {}): void {
        if (isNoticed) members.delete(link.websocket_id)
        link.isConnected = false
        hubs.delete(link.websocket_id)
      },
    }
  }
  return { openWindow, calls }
}

export type TestWindow = ReturnType<ReturnType<typeof openCluster>['openWindow']>
