import { computed, inject, nextTick, shallowRef, watch, type InjectionKey } from 'vue'
import type { Dock } from '../dock/dock'
import { engineWords } from './engine-words'
import { endsDraft, publishes, stagesDraft, takesBack } from './tool-sentences'
import { rowsWithCards } from './transcript'
import { lastTurnDrafts } from './work'

/** What the rows of a conversation share. Its values are plain, so that a frame redraws only the rows that they change. */
export function createView(dock: Dock) {
  const { thread, setup, isWindowed } = dock
  const rows = () => rowsWithCards(thread.talk.value.transcript)
  const engine = thread.read(({ transcript }) => transcript.engine?.engine || setup.choice.value.id || 'claude')

  const isResting = thread.read(
    ({ transcript: { busy, questions }, isStarting }) => !busy && !questions.length && !isStarting,
  )
  const lastTurn = thread.read(({ transcript }) =>
    lastTurnDrafts(transcript, { stagesDraft, endsDraft, publishes, takesBack }),
  )

  /** The blueprint whose card shows a live preview. */
  const preview = shallowRef<string | null>(null)
  const isBigger = shallowRef(false)
  const lastCard = thread.read(() => {
    const card = rows().findLast(({ kind }) => kind === 'blueprint')
    return card?.kind === 'blueprint' ? card.guid : null
  })
  const hasPreviewCard = thread.read(() => rows().some((row) => row.kind === 'blueprint' && row.guid === preview.value))
  watch(hasPreviewCard, (has) => {
    if (!has) preview.value = null
  })
  // A window of its own has room to follow the work.
  watch(lastCard, (guid) => {
    if (isWindowed && guid) preview.value = guid
  })

  return {
    engine,
    words: computed(() => engineWords(engine.value)),
    isBusy: thread.read(({ transcript }) => transcript.busy),
    isResting,
    /** The blueprints that the conversation has left as drafts. */
    drafts: computed(() => lastTurn.value.drafts),
    /** Those that its last turn has published, and of them those whose draft the cluster couldn't check. */
    published: computed(() => (isResting.value ? lastTurn.value.published : [])),
    unchecked: computed(() => lastTurn.value.unchecked),

    preview: preview as Readonly<typeof preview>,
    isBigger,
    togglePreview(guid: string): void {
      const wasPinned = thread.isPinned.value
      preview.value = preview.value === guid ? null : guid
      if (preview.value && wasPinned) void nextTick(thread.toEnd)
    },
  }
}

export type View = ReturnType<typeof createView>
export const VIEW: InjectionKey<View> = Symbol('transcript view')
export const useView = (): View => inject(VIEW)!
