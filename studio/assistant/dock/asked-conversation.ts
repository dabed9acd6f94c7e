import { assistantViewReady } from '#core/window/desktop'
import { watch } from 'vue'
import { useRoute } from 'vue-router'
import type { Dock } from './dock'
import { startNew } from './start-new'

/** Shows what the page's address asks for: a conversation that it names (`c`), or a new one (`new`). */
export function useAskedConversation(dock: Dock): void {
  const { conversations, isOpen, isWindowed, thread } = dock
  const route = useRoute()
  const isListed = (id: unknown): id is string => conversations.list.value.some((entry) => entry.id === id)
  /** Whoever has left it for a new conversation isn't led back. */
  let shown: unknown

  async function refresh(): Promise<void> {
    await dock.refresh()
    const { c } = route.query
    if (c !== shown && thread.talk.value.id === null && isListed(c)) {
      shown = c
      await conversations.open(c)
    }
    if (isWindowed) void assistantViewReady()
  }
  watch(isOpen, (opens) => void (opens && refresh()), { immediate: true })
  if (!isWindowed) return

  watch(
    () => route.query.c,
    async (id) => {
      if (!id || id === thread.talk.value.id) return
      await conversations.reload()
      if (id === route.query.c && isListed(id)) await conversations.open(id)
    },
  )
  watch(
    () => route.query.new,
    (asked) => void (asked && startNew(dock)),
  )
}
