import { assistantViewReady } from '#core/window/desktop'
import { readPreference, writePreference } from '#core/window/preferences'
import { watch } from 'vue'
import { useRoute } from 'vue-router'
import type { Dock } from './dock'
import { startNew } from './start-new'

const ofWindow = () => sessionStorage

/**
 * Shows what the page's address asks for: a conversation that it names (`c`), or a new one (`new`). A page that is
 * loaded again shows the conversation that it showed before.
 */
export function useAskedConversation(dock: Dock): void {
  const { cluster, conversations, isOpen, isWindowed, lifetime, thread } = dock
  const route = useRoute()
  const asked = () => String(route.query.c ?? '')
  const isListed = (id: string): boolean => conversations.list.value.some((entry) => entry.id === id)

  const key = `assistant_shown:${cluster}`
  /** What the address has asked for already, and what is shown now. */
  let [followed = '', last = ''] = readPreference(key, ofWindow)?.split(' ') ?? []
  const current = thread.read(({ id, lead }) => lead?.id ?? id ?? '')
  watch([thread.talk, current], () => {
    last = current.value
    writePreference(key, `${followed} ${last}`, ofWindow)
  })
  lifetime.own(() => writePreference(key, null, ofWindow))

  async function refresh(): Promise<void> {
    await dock.refresh()
    const { id, transcript } = thread.talk.value
    const isAsked = asked() !== '' && asked() !== followed
    const wanted = isAsked ? asked() : last
    if (id === null && !transcript.items.length && isListed(wanted)) {
      if (isAsked) followed = wanted
      await conversations.open(wanted)
    }
    if (isWindowed) void assistantViewReady()
  }
  watch(isOpen, (opens) => void (opens && refresh()), { immediate: true })
  if (!isWindowed) return

  watch(asked, async (id) => {
    followed = id
    if (!id || id === thread.talk.value.id) return
    await conversations.reload()
    if (id === asked() && isListed(id)) await conversations.open(id)
  })
  watch(
    () => route.query.new,
    (asked) => void (asked && startNew(dock)),
  )
}
