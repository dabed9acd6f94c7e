import { textsHere } from '#core/session/texts-here'
import { onBeforeUnmount, shallowReactive, watch } from 'vue'

interface KeptDraftOptions<Typed> {
  /** Tells the text from others at the same address. */
  place: string
  /** The text that is typed and not saved, if there is any. */
  typed(): Typed | undefined
  /** Does a field of this name, at any depth, hold a password, token or key? These are for no disk. */
  isSecret(name: string): boolean
  /** Shows what was typed in a window that is gone. */
  putBack(typed: Typed): void
  /** Removes that text from the page again. */
  clear(): unknown
}

/** Keeps what is typed outside of a `useForm` on this device. A `KeptNotice` tells that it is back. */
export function useKeptDraft<Typed>({ place, typed, isSecret, putBack, clear }: KeptDraftOptions<Typed>) {
  const texts = textsHere()
  let hasSecret = false

  const kept = shallowReactive({
    isBack: false,
    /** Secrets were typed as well, and are not back. */
    isPartial: false,
    isKept: (): boolean => texts.isKept() && !hasSecret,
    giveUp: (): void => texts.drop(place),
    discard(): void {
      kept.giveUp()
      clear()
    },
  })

  function keep(now: Typed | undefined): void {
    hasSecret = false
    if (!now) {
      Object.assign(kept, { isBack: false, isPartial: false })
      return kept.giveUp()
    }
    const text = JSON.stringify(now, (name, value: unknown) => {
      hasSecret ||= isSecret(name) && Boolean(value)
      return isSecret(name) ? undefined : value
    })
    const isPartial = kept.isPartial || hasSecret
    texts.keep(place, () => ({ text, isPartial }))
  }

  void texts.takeOver(place).then((found) => {
    const left = found.get(place) as { text: string; isPartial: boolean } | undefined
    if (!left) return
    Object.assign(kept, { isBack: true, isPartial: left.isPartial })
    putBack(JSON.parse(left.text) as Typed)
  })
  watch(typed, keep)
  onBeforeUnmount(() => void texts.close())
  return kept
}
