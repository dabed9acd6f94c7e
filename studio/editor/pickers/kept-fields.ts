import { isObject } from '#libs/values'
import { nextTick, onBeforeUnmount, onMounted, type InjectionKey, type ShallowRef } from 'vue'
import { offerText } from '../edits/drafts/typed-texts'
import { useEditor } from '../use-editor'

/** Each open popup adds a function here that tells whether it holds typed text which would be lost with the page. */
export const TYPED_TEXTS: InjectionKey<Set<() => boolean>> = Symbol('typed texts')

/** Text that was typed into a popup and not saved. */
interface KeptPopup {
  readonly guid: string
  readonly type: string
  readonly payload?: unknown
  readonly fields: readonly { readonly at: number; readonly was: string; readonly now: string }[]
}

const PLACE = 'popup '
export const placeOf = (guid: string, type: string): string => `${PLACE}${guid} ${type}`
const isKeptPopup = (kept: unknown): kept is KeptPopup => isObject(kept) && Array.isArray(kept.fields)
export const popupsIn = (kept: ReadonlyMap<string, unknown>): KeptPopup[] =>
  [...kept].flatMap(([place, popup]) => (place.startsWith(PLACE) && isKeptPopup(popup) ? popup : []))

type Field = HTMLInputElement | HTMLTextAreaElement
const fieldsOf = (frame: HTMLElement): Field[] =>
  [...frame.querySelectorAll<Field>('textarea, input')].filter((field) => !field.closest('header'))
/** Whether a field's text may be kept. Secrets are for no disk, and attributes are saved while they are typed. */
const isKept = (field: Field): boolean =>
  !field.matches('[type=password], [type=checkbox], [type=radio], [autocomplete=off], .attribute *')

/** Keeps text that is typed into a block's popup on this device, and puts it back after a crash. */
export function useKeptFields(frame: Readonly<ShallowRef<HTMLElement | null>>) {
  const { drafts, notify, popups } = useEditor()
  /** The text of a field before the operator typed there. */
  const before = new WeakMap<Field, string>()
  const typed = new WeakSet<Field>()
  let hasTyped = false
  let place = ''
  let guid = ''
  let type = ''

  function read(): KeptPopup | undefined {
    if (!frame.value) return undefined
    const fields = fieldsOf(frame.value).flatMap((field, at) => {
      const was = before.get(field) ?? ''
      return typed.has(field) && field.value !== was ? [{ at, was, now: field.value }] : []
    })
    return fields.length ? { guid, type, payload: popups.open.get(guid)?.get(type), fields } : undefined
  }

  function putBack({ fields }: KeptPopup): void {
    drafts.dropTyped(place)
    const all = fieldsOf(frame.value!)
    for (const { at, was, now } of fields) {
      const field = all[at]
      if (field?.value === now) continue
      if (field?.value !== was) {
        notify(offerText('changed', now))
        continue
      }
      before.set(field, was)
      field.value = now
      field.dispatchEvent(new Event('input', { bubbles: true }))
    }
  }

  onMounted(async () => {
    guid = frame.value?.closest('.block-popups')?.getAttribute('bp-action-guid') ?? ''
    type = frame.value?.dataset.popup ?? ''
    if (!guid || !type) return
    place = placeOf(guid, type)
    const kept = drafts.typedBefore.get(place)
    await nextTick()
    if (isKeptPopup(kept) && frame.value) putBack(kept)
  })
  onBeforeUnmount(() => place && drafts.dropTyped(place))

  return {
    enter({ target }: Event): void {
      const field = target as Field
      if (!before.has(field)) before.set(field, field.value)
    },
    type({ target }: Event): void {
      const field = target as Field
      if (!place || !isKept(field)) return
      typed.add(field)
      hasTyped = true
      drafts.keepTyped(place, read)
    },
    /** Looks again at what has to be kept: after a save the popup may stay open. */
    look: (): void => void (hasTyped && drafts.keepTyped(place, read)),
  }
}
