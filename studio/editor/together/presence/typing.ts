import { beginOf } from '#libs/letters'
import { textOf } from '#libs/values'
import { shallowReactive, toRaw, watch } from 'vue'
import type { Drafts } from '../../edits/drafts/drafts'
import { heldGuids } from '../../edits/drafts/validation-state'
import type { BlockChange } from '../../ground/blocks'
import type { Foundation } from '../../ground/foundation'
import type { Lifetime } from '#core/events/lifetime'
import type { ActionRecord } from '../../model/records'
import type { Channel, Handler } from './channel'
import type { LivePointers } from './live-pointers'

export interface TypingOptions extends Pick<Foundation, 'blocks' | 'state'> {
  channel: Pick<Channel, 'tellOthers'>
  drafts: Pick<Drafts, 'storedCopy' | 'validation'>
  pointers: Pick<LivePointers, 'mark'>
  lifetime: Lifetime
  /** Called while the operator types. */
  noteActivity(): void
}

/** Prefix for the id of the field in which a block's value is typed. */
const FIELD = 'input-'
/** Where the typed value of a block is stored. */
const FIELDS = ['value', 'default_value']
const SHOWN = 20
/** The longest text that is accepted. */
const LONGEST = 10_000
const PAUSE_MS = 2000
/** An unfinished text disappears after this time: it hides the block's own value, which a press would edit. */
const SHOWN_MS = 15_000

/**
 * Shows what colleagues are typing into the value of a block. It never changes the block's record: that follows when
 * they have finished, as a draft.
 */
export function createTyping({ blocks, channel, drafts, pointers, lifetime, noteActivity, state }: TypingOptions) {
  const texts = shallowReactive(new Map<string, { readonly text: string; readonly from: string }>())
  const timers = new Map<string, ReturnType<typeof setTimeout>>()
  /** What the operator has typed last into each block. */
  const typedHere = new Map<string, string>()
  const valueOf = (block?: ActionRecord): unknown => block?.value ?? block?.default_value ?? ''

  function updateTextValue({ target }: Event): void {
    if (!(target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement)) return
    const guid = target.id.startsWith(FIELD) ? target.id.slice(FIELD.length) : ''
    if (!blocks.records.has(guid)) return
    noteActivity()
    typedHere.set(guid, target.value)
    channel.tellOthers('user-typing', { guid, value: target.value })
  }
  lifetime.listen(window, 'input', updateTextValue, { capture: true })

  /**
   * Ends a colleague's typed text once the block holds another value, whoever changed that. Where an edit from here wins
   * over the finished text, only the cluster's copy of the block tells that it has come.
   */
  function follow({ guid, before, after }: BlockChange): void {
    const typed = toRaw(texts).get(guid)?.text
    const stored = drafts.storedCopy(guid)
    const isOver = (field: string) => before?.[field] !== after?.[field] || stored?.[field] === typed
    if (!after || FIELDS.some(isOver)) texts.delete(guid)
  }

  /** An edit that is undone before it was written reaches nobody: the others would go on showing what was typed. */
  function followOwn({ guid, before, after }: BlockChange): void {
    const [typed, value] = [valueOf(before), valueOf(after)]
    if (!after || value === typed || typedHere.get(guid) !== typed) return
    typedHere.delete(guid)
    channel.tellOthers('user-typing', { guid, value })
  }

  /** The same of one that the cluster refuses. Each refusal brings a new mark. */
  const refused = () => heldGuids(drafts.validation).map((guid) => ({ guid, mark: drafts.validation.marks.get(guid) }))
  function followRefused(held: ReturnType<typeof refused>): void {
    for (const { guid } of held.filter((one) => typedHere.delete(one.guid)))
      channel.tellOthers('user-typing', { guid, value: valueOf(drafts.storedCopy(guid)) })
  }
  lifetime.own(watch(refused, followRefused))

  const stopFollowing = blocks.onChange((changes) => {
    // The timeline shows the blocks of another day.
    if (state.timelineMode) return
    changes.forEach(follow)
    changes.forEach(followOwn)
  })
  lifetime.own(stopFollowing)
  lifetime.own(() => timers.forEach(clearTimeout))

  const broadcastUserTyping: Handler = ({ guid: block, value }, from) => {
    const guid = textOf(block)
    if (typeof value !== 'string' || !blocks.records.has(guid)) return
    if (value === valueOf(blocks.records.get(guid))) return void texts.delete(guid)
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
    /** The text that somebody else is typing into a block. */
    typedInto: (guid: string): string | undefined => (state.isPast ? undefined : texts.get(guid)?.text),
    drop(id: string): void {
      clearTimeout(timers.get(id))
      timers.delete(id)
      for (const [guid, { from }] of Array.from(toRaw(texts))) if (from === id) texts.delete(guid)
    },
  }
}
