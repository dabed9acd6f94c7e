import type { PublishOutcome } from '#libs/assistant/conversations'
import type { Lifetime } from '#core/events/lifetime'
import { Auth } from '#core/session/auth'
import { assistantCheckLanes, assistantPublishLanes } from '#core/window/desktop'
import { shallowRef } from 'vue'
import type { Item } from '../transcript/items'
import type { Conversations } from './conversations'
import { createDraftLook } from './draft-look'
import { createTalk } from './talk'
import type { Thread } from './thread'

const NOTE_MS = 8000
const NO_NOTE = { text: '', helpers: [] as readonly string[] }

function outcomeOf(answer: PublishOutcome): string {
  if (answer.ok) {
    if (!answer.failed) return ''
    if (answer.isInDoubt) return 'A publish broke off. Look at the draft before you publish it again.'
    const what = answer.published ? `${answer.published} published, ${answer.failed} not` : 'Nothing was published'
    const isAllowed = Auth.hasAccessTo('setting_save_blueprints')
    return `${what}. ${isAllowed ? 'Open a helper to see why.' : 'Your account may not publish blueprints.'}`
  }
  if (answer.reason === 'nothing') return 'There is no draft to publish any more.'
  if (answer.reason === 'working') return 'That helper is working again. Publish once it is done.'
  return ''
}

/** The helpers of the conversation that is shown. */
export function createLanes({
  cluster,
  thread,
  conversations,
  lifetime,
}: {
  cluster: string
  thread: Thread
  conversations: Pick<Conversations, 'open' | 'title'>
  lifetime: Pick<Lifetime, 'after'>
}) {
  const note = shallowRef(NO_NOTE)
  let stopNote = () => {}
  function forgetNote(): void {
    stopNote()
    note.value = NO_NOTE
  }
  /** Helpers whose drafts the operator wants to publish, until that has ended. */
  const publishing = shallowRef<ReadonlySet<string>>(new Set())

  /** Others may have published, discarded or changed what the helpers have left. */
  const check = createDraftLook(lifetime, () => assistantCheckLanes(cluster, thread.talk.value.id ?? ''))

  return {
    check,
    publishing: publishing as Readonly<typeof publishing>,
    /** A line about the last publish, for some seconds, where its helpers are shown. */
    noteOn: ({ lanes }: Pick<Item<'lanes'>, 'lanes'>): string =>
      lanes.some(({ id }) => note.value.helpers.includes(id)) ? note.value.text : '',
    /** Shows a helper's own conversation. It goes on growing with its events. */
    open(id: string): void {
      const talk = thread.talk.value
      const reading = talk.lanes.get(id)
      if (!reading || talk.id === null) return
      const lanes = talk.transcript.items.flatMap((item) => (item.kind === 'lanes' ? item.lanes : []))
      const laneTitle = lanes.find((lane) => lane.id === id)?.title ?? 'Helper'
      thread.show(
        createTalk(id, {
          reading,
          lanes: talk.lanes,
          lead: { id: talk.id, title: conversations.title.value, laneTitle },
        }),
      )
      thread.toEnd()
    },
    /** Goes back to the conversation that the helper works for. */
    back(): void {
      const { lead } = thread.talk.value
      if (lead) void conversations.open(lead.id)
    },
    async publish(helpers: readonly string[]): Promise<void> {
      forgetNote()
      publishing.value = new Set([...publishing.value, ...helpers])
      const answer = await assistantPublishLanes(cluster, thread.talk.value.id ?? '', [...helpers])
      publishing.value = new Set([...publishing.value].filter((id) => !helpers.includes(id)))
      check()
      forgetNote()
      note.value = { text: outcomeOf(answer), helpers }
      stopNote = lifetime.after(NOTE_MS, forgetNote)
    },
  }
}

export type HelperLanes = ReturnType<typeof createLanes>
