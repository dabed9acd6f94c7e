import { beginOf } from '#libs/letters'
import { textOf } from '#libs/values'
import { shallowReactive, toRaw } from 'vue'
import type { Foundation } from '../../ground/foundation'
import type { Lifetime } from '#core/events/lifetime'
import type { Channel, Handler } from './channel'
import type { LivePointers } from './live-pointers'

export interface TypingOptions extends Pick<Foundation, 'blocks'> {
  channel: Pick<Channel, 'tellOthers'>
  pointers: Pick<LivePointers, 'mark'>
  lifetime: Lifetime
  /** The operator types. */
  noteActivity(): void
}

/** The box in which a block's value is typed. */
const FIELD = 'input-'
const SHOWN = 20
/** As much as such a box takes. */
const LONGEST = 10_000
const PAUSE_MS = 2000
/** A text that is neither typed on nor finished gives way to the block's own, which a press there would edit. */
const SHOWN_MS = 15_000

/**
 * What others are typing into the value box of a block is seen there, and never reaches the block's record: only what
 * they have finished does, as a draft.
 */
export function createTyping({ blocks, channel, pointers, lifetime, noteActivity }: TypingOptions) {
  const texts = shallowReactive(new Map<string, { readonly text: string; readonly from: string }>())
  const timers = new Map<string, ReturnType<typeof setTimeout>>()

  function updateTextValue({ target }: Event): void {
    if (!(target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement)) return
    const guid = target.id.startsWith(FIELD) ? target.id.slice(FIELD.length) : ''
    if (!blocks.records.has(guid)) return
    noteActivity()
    channel.tellOthers('user-typing', { guid, value: target.value })
  }
  lifetime.listen(window, 'input', updateTextValue, { capture: true })

  // The finished text has come, or the block is another one now.
  lifetime.own(blocks.onChange((changes) => changes.forEach(({ guid }) => texts.delete(guid))))
  lifetime.own(() => timers.forEach(clearTimeout))

  const broadcastUserTyping: Handler = ({ guid: block, value }, from) => {
    const guid = textOf(block)
    if (typeof value !== 'string' || !blocks.records.has(guid)) return
    const typed = { text: value.slice(0, LONGEST), from }
    texts.set(guid, typed)
    setTimeout(() => texts.get(guid) === typed && texts.delete(guid), SHOWN_MS)
    pointers.mark(from, { typed: value.length > SHOWN ? `${beginOf(value, SHOWN)}...` : value })
    clearTimeout(timers.get(from))
    timers.set(
      from,
      setTimeout(() => pointers.mark(from, { typed: null }), PAUSE_MS),
    )
  }

  return {
    broadcastUserTyping,
    /** What somebody else is typing into a block now. */
    typedInto: (guid: string): string | undefined => texts.get(guid)?.text,
    drop(id: string): void {
      clearTimeout(timers.get(id))
      timers.delete(id)
      for (const [guid, { from }] of Array.from(toRaw(texts))) if (from === id) texts.delete(guid)
    },
  }
}
