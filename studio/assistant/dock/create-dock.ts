/*
 * Builds one cluster's panel state by wiring together modules that each hold one subject, over one
 * shared thread and one lifetime. Desktop events enter through `onEvent`, which passes them to the
 * shown talk and then decides what has to be redrawn or read again. The lifetime owns the
 * listeners and the clock, so `leave` ends them together. The order of creation matters, as later
 * modules are handed the earlier ones.
 */
import { blueprintViewPath } from '#core/blueprints/embed-preview'
import { createLifetime } from '#core/events/lifetime'
import { goTo } from '#core/window/navigation'
import {
  assistantHistory,
  onAssistantEvent,
  onAssistantOverviewChanged,
  onAssistantViewShown,
  openCluster,
} from '#core/window/desktop'
import { shallowRef, type ComputedRef, type Ref } from 'vue'
import { useRoute } from 'vue-router'
import type { AssistantEvent } from '#libs/assistant/events'
import type { ClusterColor } from '#libs/cluster-color'
import { createComposer } from './composer'
import { createConversations } from './conversations'
import type { Dock } from './dock'
import { hear } from './hear'
import { createLanes } from './lanes'
import { createMessages } from './messages'
import { createPageBehind } from './page-behind'
import { createQuestion } from './question'
import { createSetup } from './setup'
import { createThread } from './thread'

const TICK_MS = 1000
/**
 * A block name goes into the query as it is, which works because only letters and digits pass.
 * `ab12` gives `?a=ab12`, while `ab-1` is dropped and the canvas opens without a block.
 */
const BLOCK = /^[A-Za-z0-9]{4,64}$/

export interface DockPlace {
  cluster: string
  isWindowed: boolean
  accent: ComputedRef<ClusterColor | null>
  blueprint: ComputedRef<string | null>
  isOpen: Ref<boolean>
}

/** The panel's state on one cluster, from its first drawing until `leave`. */
export function createDock(place: DockPlace): Dock & { leave(): void } {
  const { cluster, isWindowed } = place
  const lifetime = createLifetime()
  const now = shallowRef(Date.now())
  const thread = createThread()
  const setup = createSetup({ cluster, thread, lifetime })
  const conversations = createConversations({ cluster, isWindowed, thread, lifetime })
  // `useRoute` injects the route, so `createDock` has to be called during a component's setup.
  const page = createPageBehind({ ...place, route: useRoute(), lifetime })
  const messages = createMessages({ cluster, thread, conversations, page, setup })
  const lanes = createLanes({ cluster, thread, conversations, lifetime })
  const composer = createComposer({ cluster, thread, messages, lifetime })
  const question = createQuestion({ ...place, thread, setup, composer, lifetime })

  function onEvent(event: AssistantEvent): void {
    if (event.type === 'conversation-removed') {
      // Whatever is half written stays: it was removed elsewhere, perhaps.
      if (event.conversation === thread.talk.value.id) conversations.startNew()
      composer.forget(event.conversation)
      void conversations.reload()
      return
    }
    const { isShown, movesList } = hear(thread.talk.value, event)
    // `hear` changes the talk in place, so the thread has to be told that there is something new
    // to show.
    if (isShown) thread.changed()
    if (movesList) conversations.reloadSoon()
    // This stands outside `isShown`: an approval settled in a conversation that isn't shown has
    // the permission read again too.
    if (event.type === 'approval-settled') void setup.readPermission()
  }

  lifetime.own(onAssistantEvent(onEvent))
  lifetime.own(onAssistantOverviewChanged(() => void (isWindowed && conversations.reloadSoon())))
  lifetime.own(
    onAssistantViewShown(() => {
      conversations.hasSwitched()
      if (isWindowed && setup.state.value === 'ready') conversations.reloadSoon()
    }),
  )
  const clock = setInterval(() => {
    // While nothing is busy the value isn't written, so texts that depend on it aren't worked out
    // anew each second.
    if (thread.talk.value.transcript.busy) now.value = Date.now()
  }, TICK_MS)
  lifetime.own(() => clearInterval(clock))

  function openCanvas(guid: string, query: string): void {
    const path = blueprintViewPath(cluster, guid)
    if (!path) return
    if (isWindowed) void openCluster(cluster, path + query)
    else void goTo(path + query)
  }

  return {
    ...place,
    now,
    lifetime,
    thread,
    setup,
    conversations,
    messages,
    lanes,
    composer,
    page,
    question,
    async refresh() {
      // The state below is read once both have come back. If either rejects, nothing is tidied up.
      await Promise.all([setup.refresh(), conversations.reload()])
      // Nobody else is told of any conversation.
      if (setup.state.value !== 'ready') return
      // A conversation counts as gone when its history comes back empty. This isn't awaited, so
      // `refresh` ends without it.
      void composer.tidyUp(async (id) => !(await assistantHistory(cluster, id)).length)
    },
    openBlueprint: (guid, block) => openCanvas(guid, block && BLOCK.test(block) ? `?a=${block}` : ''),
    openDraft: (guid) => openCanvas(guid, '?draft=true'),
    leave: lifetime.dispose,
  }
}
