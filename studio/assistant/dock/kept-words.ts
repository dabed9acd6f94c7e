import type { Lifetime } from '#core/events/lifetime'
import { textsOn } from '#core/session/texts-here'
import { watch, type Ref } from 'vue'
import type { Thread } from './thread'

const PAGE = 'assistant'
/** Stands for a conversation that has not begun. */
const NEW = 'new'

/** Keeps what is typed for each conversation on this device, and puts it back into the empty box when one is opened. */
export function keepWords({
  text,
  thread,
  lifetime,
}: {
  text: Ref<string>
  thread: Pick<Thread, 'talk'>
  lifetime: Pick<Lifetime, 'own'>
}) {
  const texts = textsOn(PAGE)
  /** Words that were taken out of the box, by conversation. */
  const away = new Map<string, string>()
  const shown = () => thread.talk.value.id ?? NEW
  /** The conversation for which the words in the box are kept. */
  let place = shown()

  const wordsFor = (id: string) => [away.get(id), id === place && text.value].filter(Boolean).join('\n')
  function keep(id: string): void {
    if (wordsFor(id)) texts.keep(id, () => wordsFor(id) || undefined)
    else texts.drop(id)
  }
  /** The words in the box go along to the conversation that is shown now. */
  function follow(): void {
    const before = place
    place = shown()
    if (before !== place) keep(before)
    keep(place)
  }

  async function bringBack(): Promise<void> {
    const id = shown()
    const found = away.get(id) ?? (await texts.takeOver(id)).get(id)
    if (typeof found !== 'string' || id !== shown()) return
    if (text.value) {
      // Something was typed meanwhile.
      away.set(id, found)
      return keep(id)
    }
    away.delete(id)
    text.value = found
  }

  async function forget(id: string): Promise<void> {
    away.delete(id)
    await texts.takeOver(id)
    if (id !== shown()) texts.drop(id)
  }

  lifetime.own(() => void texts.close())
  lifetime.own(watch(text, follow, { flush: 'sync' }))
  lifetime.own(
    watch(thread.talk, () => {
      if (text.value) follow()
      else void bringBack()
    }),
  )
  void bringBack()

  return {
    /** Empties the box. Its words are back when their conversation is opened again. */
    putAway(): void {
      if (!text.value) return
      follow()
      away.set(place, wordsFor(place))
      text.value = ''
    },
    forget,
    /** Deletes what closed windows kept for conversations that are gone by now. */
    async tidyUp(isGone: (id: string) => Promise<boolean>): Promise<void> {
      for (const id of await texts.places()) if (id !== NEW && id !== shown() && (await isGone(id))) await forget(id)
    },
  }
}
