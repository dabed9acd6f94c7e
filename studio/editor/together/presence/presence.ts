import { Auth } from '#core/session/auth'
import { followChannel } from '#core/cluster/channels'
import { ClusterRest } from '#core/cluster/cluster-rest'
import { ClusterSocket } from '#core/cluster/cluster-socket'
import { onAgentDriving } from '#core/window/desktop'
import { textOf } from '#libs/values'
import { h, watch } from 'vue'
import type { Canvas } from '../../canvas/canvas'
import type { Drafts } from '../../edits/drafts/drafts'
import type { Foundation } from '../../ground/foundation'
import { createLifetime } from '#core/events/lifetime'
import AddBlockMirror from '../../pickers/add-block/AddBlockMirror.vue'
import type { Point } from '../../model/wire-path'
import type { Pickers } from '../../pickers/pickers'
import type { Wiring } from '../../canvas/wiring/wiring'
import { createAttendance } from './attendance'
import CanvasMarkers from './CanvasMarkers.vue'
import { createChannel, type Handler } from './channel'
import { createDraggedWires } from './dragged-wires'
import { createEdgeScroll } from './edge-scroll'
import { createLivePointers } from './live-pointers'
import LivePointers from './LivePointers.vue'
import { createMarkers, MARKER_COLOR } from './markers'
import { createOwnPointer } from './own-pointer'
import { createSessions, type Fields } from './sessions'
import { createSharedPickers } from './shared-pickers'
import { createTyping } from './typing'
import { getUserColorByGuid, userPalette } from './user-color'

export type PresenceOptions = Foundation & {
  canvas: Canvas
  drafts: Pick<Drafts, 'onWrite' | 'storedCopy' | 'validation'>
  wiring: Pick<Wiring, 'dragged'>
  popups: { addBlock: Pick<Pickers['addBlock'], 'flow' | 'pickerState'> }
}

/** The parts of the window that the editor shares with other pages. */
const WINDOW = {
  user: () => Auth.user,
  isConnected: () => ClusterSocket.state === 'open',
  followChannel,
  noteName: ({ username, user_guid }: Fields) =>
    Auth.noteName({ username: textOf(username), _meta: { guid: textOf(user_guid) } }),
}

/** The room of working together: it shows who else is here, and what they are doing. */
export function createPresence(
  options: PresenceOptions,
  { user, isConnected, followChannel, noteName }: typeof WINDOW = WINDOW,
) {
  const { canvas, cluster, colors, drafts, people, state, popups } = options
  const lifetime = createLifetime()
  const query = new URLSearchParams(location.search)
  const isConsole = query.has('console')
  const userGuid = () => user()?._meta?.guid ?? ''
  const isChoosing = () => popups.addBlock.flow.value !== null

  const sessions = createSessions({
    colorOf: (guid) => getUserColorByGuid(guid, userPalette(window.pin_draw_types ?? [], colors())),
    people,
    clock: Date.now,
  })
  const { activeSessions, activeUsersList } = sessions
  const channel = createChannel({ ...options, followChannel, sessions, lifetime, isConnected, isSilent: isConsole })
  const pointers = createLivePointers(canvas)
  const markers = createMarkers(() => new Audio('/static/marker_sound.mp3'))
  const shared = { ...options, channel, lifetime, userGuid, isChoosing }
  const ownPointer = createOwnPointer({ ...shared, tellHeld: () => wires.tellWire() })
  const typing = createTyping({ ...shared, pointers, noteActivity: () => attendance.comeBack() })
  const wires = createDraggedWires(shared)
  const pickers = createSharedPickers(shared)

  function addOwnSession(): void {
    const { websocket_id } = cluster
    if (websocket_id && userGuid()) sessions.see(websocket_id, { ...user(), user_guid: userGuid() }, ownPointer.agent)
  }
  const attendance = createAttendance({
    ...shared,
    sessions,
    isConnected,
    addOwnSession,
    clock: Date.now,
    isCounted: query.get('skip_activity') !== 'true',
  })

  /** Handles messages of windows with a session only: what they show is removed when the session ends. */
  const of =
    (handler: Handler): Handler =>
    (message, from) =>
      void (sessions.see(from, message) && handler(message, from))
  channel.hear(
    {
      'user-left': (_, from) => sessions.drop(from),
      'user-position-update': (message, from) => {
        if (sessions.see(from, message, message.agent === true)) pointers.take(message, from)
      },
      'user-typing': of(typing.broadcastUserTyping),
      draggingline: of((message, from) => {
        wires.broadcastDraggingLine(message, from)
        // The wire ends at its user's pointer.
        pointers.draw()
      }),
      dragginglinereset: (_, from) => wires.drop(from),
      flow: of(pickers.broadcastFlow),
      cancelflow: (_, from) => pickers.drop(from),
    },
    {
      marker: markers.broadcastMarker,
      // This message comes every half minute. It also tells the operator's own name, which may have changed.
      'user-joined': (message, from) =>
        void (channel.isOwn(from) ? noteName(message) : sessions.see(from, message, false)),
    },
  )
  lifetime.own(sessions.onGone((id) => [pointers, typing, wires, pickers].forEach(({ drop }) => drop(id))))

  lifetime.own(pointers.dispose)
  lifetime.own(markers.dispose)
  lifetime.own(createEdgeScroll({ ...canvas, isDragging: ownPointer.isCarrying }))
  lifetime.own(canvas.pointer.onMove(attendance.comeBack))
  lifetime.own(drafts.onWrite(attendance.joinToWrite))
  lifetime.own(
    onAgentDriving((event) => {
      if (event?.host !== ClusterRest.customHost.toLowerCase() || event.active === ownPointer.agent) return
      ownPointer.drivenByAgent(event.active)
      if (sessions.has(cluster.websocket_id)) addOwnSession()
    }),
  )

  canvas.layers.push(
    LivePointers,
    () => [...pickers.flows].map(([id, flow]) => h(AddBlockMirror, { key: id, flow })),
    CanvasMarkers,
  )

  const stopWaiting = watch(
    () => state.blueprint && !state.isLoading && !state.loadError && !state.is_canvas,
    (isOpen) => {
      if (!isOpen) return
      stopWaiting()
      if (!isConsole) attendance.start()
    },
  )
  lifetime.own(stopWaiting)

  return {
    activeSessions,
    activeUsersList,
    pointers,
    typedInto: typing.typedInto,
    markers: markers.markers,

    /** Adds a marker for everybody. This window shows it too when the cluster relays the message. */
    addMarker(point: Point): void {
      const own = activeSessions.get(cluster.websocket_id ?? '')
      channel.tell('marker', { color: own ? `rgb(${own.color})` : MARKER_COLOR, ...point })
    },
    dispose: lifetime.dispose,
  }
}

export type Presence = ReturnType<typeof createPresence>
