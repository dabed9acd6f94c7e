import type { ConversationSummary, OverviewGroup } from '#libs/assistant/conversations'
import type { Lifetime } from '#core/events/lifetime'
import {
  assistantHistory,
  assistantList,
  assistantOverview,
  assistantRemove,
  assistantSwitch,
} from '#core/window/desktop'
import { computed, shallowRef } from 'vue'
import { change } from '../transcript/items'
import { createTalk, type Talk } from './talk'
import { hear } from './hear'
import { createReading } from './reading'
import type { Thread } from './thread'

/** However many events come, the list is read once in this time. */
const RELOAD_MS = 400
/** After so long another cluster's page isn't expected any more. */
const SWITCH_MS = 9000

/** The conversations of this cluster, and of all clusters in a window of the Assistant's own. */
export function createConversations({
  cluster,
  isWindowed,
  thread,
  lifetime,
}: {
  cluster: string
  isWindowed: boolean
  thread: Thread
  lifetime: Pick<Lifetime, 'after'>
}) {
  const list = shallowRef<readonly ConversationSummary[]>([])
  const groups = shallowRef<readonly OverviewGroup[]>([])
  const switchingTo = shallowRef<string | null>(null)
  let isReloading = false
  let stopWaiting = () => {}

  async function reload(): Promise<void> {
    list.value = await assistantList(cluster)
    if (!isWindowed) return
    const all: unknown = await assistantOverview()
    if (Array.isArray(all)) groups.value = all
  }

  /** A history stored in mid-turn, or read after an engine has ended, still says that it is at work. */
  function settle(talk: Talk, lastAt: number | null): void {
    const entry = list.value.find(({ id }) => id === talk.id)
    const { transcript } = talk
    if (!entry?.busy && !entry?.waiting) Object.assign(transcript, { busy: false, activity: null, questions: [] })
    if (!entry?.live) transcript.engine = null
    if (entry?.busy) return
    for (const item of transcript.items)
      if (item.kind === 'work' && item.running)
        change(item, { running: false, outcome: 'stopped', endedAt: lastAt ?? item.startedAt })
  }

  async function load(talk: Talk, id: string): Promise<void> {
    const history = await assistantHistory(cluster, id)
    for (const event of history) talk.reading.hear(event)
    const helpers = talk.transcript.items.flatMap((item) => (item.kind === 'lanes' ? item.lanes : []))
    await Promise.all(
      helpers.map(async (helper) => {
        const reading = createReading()
        for (const event of await assistantHistory(cluster, helper.id)) reading.hear(event)
        talk.lanes.set(helper.id, reading)
      }),
    )
    settle(talk, history.findLast(({ at }) => Number.isFinite(at))?.at ?? null)
    const held = talk.held ?? []
    talk.held = null
    for (const event of held) hear(talk, event)
    if (thread.talk.value === talk) thread.toEnd()
  }

  return {
    list: list as Readonly<typeof list>,
    groups: groups as Readonly<typeof groups>,
    reload,
    /** The title of what is shown. */
    title: thread.read(
      ({ id, lead }) => lead?.laneTitle ?? (list.value.find((entry) => entry.id === id)?.title || 'New conversation'),
    ),
    reloadSoon(): void {
      if (isReloading) return
      isReloading = true
      lifetime.after(RELOAD_MS, () => {
        isReloading = false
        void reload()
      })
    },
    /** Other conversations that are at work or wait for the operator. */
    othersAtWork: computed(() => {
      void thread.drawn.value
      return list.value.filter(({ id, busy, waiting }) => id !== thread.talk.value.id && (busy || waiting)).length
    }),

    /** Shows a conversation, and answers once its history is there. */
    open(id: string): Promise<void> {
      if (thread.talk.value.id === id) return Promise.resolve()
      const talk = createTalk(id)
      talk.held = []
      talk.whenLoaded = load(talk, id)
      thread.show(talk)
      return talk.whenLoaded
    },
    /** It comes into being with its first message. */
    startNew: (): void => thread.show(createTalk(null)),
    async remove(id: string): Promise<void> {
      await assistantRemove(cluster, id)
      await reload()
    },

    /** The cluster whose page the Assistant's window is about to show. */
    switchingTo: switchingTo as Readonly<typeof switchingTo>,
    /** Without a conversation, that cluster's page starts a new one. */
    switchTo(host: string, id?: string): void {
      switchingTo.value = host
      stopWaiting()
      stopWaiting = lifetime.after(SWITCH_MS, () => void (switchingTo.value = null))
      void assistantSwitch(host, id)
    },
    hasSwitched(): void {
      stopWaiting()
      switchingTo.value = null
    },
  }
}

export type Conversations = ReturnType<typeof createConversations>
