import type { ApprovalCardNotice, ApprovalSlot } from '#libs/assistant/approvals'
import type { Lifetime } from '#core/events/lifetime'
import { isInField } from '#core/keys-and-pointer/typing-pause'
import { Auth } from '#core/session/auth'
import { assistantApprovalSlot, onAssistantApprovalCard } from '#core/window/desktop'
import { isObject } from '#libs/values'
import { computed, shallowRef, watch, type ComputedRef, type Ref } from 'vue'
import type { Composer } from './composer'
import type { Setup } from './setup'
import { isCovered, slotReport } from './slot-report'
import type { Talk } from './talk'
import type { Thread } from './thread'

/** The place for the card on which the host process asks the operator. The panel itself never answers. */
export interface Question {
  /** The height that the card takes, or 0. */
  readonly height: ComputedRef<number>
  /** A message box of the system asks: no card will come. */
  readonly isElsewhere: ComputedRef<boolean>
  /** The place is growing or shrinking, which scrolls the transcript without the operator. */
  readonly isMoving: () => boolean
  /** Offers the place anew, as for another conversation. */
  takeUp(): void
  readonly slot: Ref<HTMLElement | null>
}

/** A question for which the place is offered. */
interface Offer {
  readonly id: string
  readonly conversation: string
  /** The conversation that this one works for. */
  readonly lead: string | undefined
  readonly state: 'asking' | 'card' | 'elsewhere'
  readonly height: number
}

/** Only every so many frames the page is asked whether something covers the place: that takes longer than the rest. */
const COVER_FRAMES = 6
const NO_CARD = { state: 'elsewhere', height: 0 } as const
const HEADER = ':scope > header, :scope > main > header'

/** The state of the place since a question was taken up, as it was seen and reported. */
const newSight = () => ({
  height: 0,
  isMoving: false,
  wasPinned: false,
  frames: 0,
  isCovered: false,
  report: '',
  isReporting: false,
})

/** The question of a conversation, or the first one of its helpers. */
function questionOf({ id, transcript, lanes, lead }: Talk): string | null {
  if (id === null) return null
  const own = transcript.questions[0]
  if (own || lead) return own?.id ?? null
  return [...lanes.values()].flatMap((lane) => lane.transcript.questions)[0]?.id ?? null
}

export function createQuestion({
  cluster,
  isOpen,
  thread,
  setup,
  composer,
  lifetime,
}: {
  cluster: string
  isOpen: Readonly<Ref<boolean>>
  thread: Pick<Thread, 'talk' | 'read' | 'isPinned' | 'toEnd'>
  setup: Pick<Setup, 'state'>
  composer: Pick<Composer, 'focus'>
  lifetime: Pick<Lifetime, 'own'>
}): Question {
  const slot = shallowRef<HTMLElement | null>(null)
  const offer = shallowRef<Offer | null>(null)
  const height = computed(() => offer.value?.height ?? 0)
  let frame = 0
  let seen = newSight()

  const asked = thread.read((talk) => {
    // On the way back from a helper its card stays while the history is read.
    const isOnWayBack = talk.held && offer.value?.lead === talk.id
    return isOnWayBack ? offer.value!.id : questionOf(talk)
  })
  const wanted = computed(() => (isOpen.value && setup.state.value === 'ready' ? asked.value : null))

  function settle(height: number): void {
    const card = height > 0 ? ({ state: 'card', height: Math.round(height) } as const) : NO_CARD
    offer.value = { ...offer.value!, ...card }
  }

  /** The conversation stays at its end while the place under it grows. */
  function followHeight(now: number): void {
    const isChanged = now !== seen.height
    if (!isChanged && !seen.isMoving) return
    if (!seen.isMoving) seen.wasPinned = thread.isPinned.value
    Object.assign(seen, { height: now, isMoving: isChanged })
    if (seen.wasPinned) thread.toEnd()
  }

  async function report(element: HTMLElement, { id, conversation }: Offer): Promise<void> {
    const box = element.getBoundingClientRect()
    followHeight(box.height)
    if (seen.isReporting) return
    if (seen.frames++ % COVER_FRAMES === 0)
      seen.isCovered = isCovered(element, box, (x, y) => document.elementFromPoint(x, y))
    const header = element.closest('.assistant-dock')?.querySelector(HEADER)
    const place: ApprovalSlot = {
      ...slotReport(box, header?.getBoundingClientRect().bottom ?? 0, seen.isCovered),
      ...(!Auth.hasAccessTo('setting_save_blueprints') && { mayNotPublish: true }),
    }
    const text = JSON.stringify(place)
    if (text === seen.report) return
    const own = seen
    Object.assign(own, { report: text, isReporting: true })
    const answer = await assistantApprovalSlot(cluster, conversation, id, place)
    own.isReporting = false
    if (own !== seen || !offer.value) return
    if (!answer.ok) settle(0)
    else if (answer.height > 0) settle(answer.height)
  }

  function look(): void {
    if (!offer.value || offer.value.state === 'elsewhere') return void (seen.isMoving = false)
    if (slot.value) void report(slot.value, offer.value)
    frame = requestAnimationFrame(look)
  }

  function drop(): void {
    cancelAnimationFrame(frame)
    seen = newSight()
    const dropped = offer.value
    offer.value = null
    if (dropped && dropped.state !== 'elsewhere')
      void assistantApprovalSlot(cluster, dropped.conversation, dropped.id, null)
  }

  function takeUp(): void {
    const id = wanted.value
    // The host process may have taken the card away before the page hears of the answer.
    const hadCard = seen.height > 0
    // Whoever types on the page keeps the keyboard. While the card has it, no field does.
    const isKeyboardFree = hadCard && !isInField()
    drop()
    const { id: conversation, lead } = thread.talk.value
    if (id && conversation) {
      offer.value = { id, conversation, lead: lead?.id, state: 'asking', height: 0 }
      frame = requestAnimationFrame(look)
    } else if (isKeyboardFree && isOpen.value) composer.focus()
  }

  function onCard(card: ApprovalCardNotice): void {
    if (isObject(card) && offer.value && card.id === offer.value.id) settle(card.height)
  }

  lifetime.own(drop)
  lifetime.own(onAssistantApprovalCard(onCard))
  lifetime.own(
    watch(
      () => [wanted.value, thread.talk.value] as const,
      ([id, talk], [idBefore, talkBefore]) => {
        // A helper's own conversation takes its question over from the one that it works for.
        if (id !== idBefore || (talk !== talkBefore && talk.lead)) takeUp()
      },
    ),
  )

  return {
    height,
    isElsewhere: computed(() => offer.value?.state === 'elsewhere'),
    isMoving: () => seen.isMoving,
    takeUp,
    slot,
  }
}
