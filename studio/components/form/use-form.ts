// The work of a form page with its record: reads it, tells what was changed, checks and saves it.
//
//   const form = useForm({
//     read: async () => draftOf(await ClusterSocket.request('GET', path)),
//     collect: ({ name, scope }) => ({ name, scope }),
//     check: (draft) => (draft.name ? [] : ['name']),
//     write: (changed) => ClusterSocket.request('PUT', path, { body: setFields(changed) }),
//     saved: () => router.push(list),
//   })
//   void form.load()
//
//   <FormPage title="Update group" :form="form" @cancel="router.push(list)">
//     <template #default="{ draft }">
//       <section>
//         <h2>Group</h2>
//         <FormText v-model="draft.name" name="name" label="Name" required />
//       </section>
//     </template>
//   </FormPage>
//
// There is no form, and so nothing to save, before the record was read. A refused save leaves the draft as it is.
//
// Colleagues work on the same records: only what was changed here is sent. Of a list, which the cluster takes whole,
// that is the list as it is stored by now with the changes laid over it:
//
//     async write(changed, before) {
//       const { scope } = await ClusterSocket.request('GET', path)
//       const fields = changed.scope ? { ...changed, scope: layOver(scope, before.scope, changed.scope) } : changed
//       ...
//
// What is typed and not saved is kept on this device, and is back when the same user comes again to the same form.
// `secrets` names the parts of the draft that are for no disk.

import { useEvent } from '#core/events/eventhub'
import { isLeaving } from '#core/dialogs/question'
import type { KeptTexts } from '#core/session/kept-texts'
import { messageOf } from '#libs/values'
import { computed, nextTick, onBeforeUnmount, reactive, shallowReactive, shallowRef, toRaw, watch } from 'vue'
import type { Row } from '../format/row'
import { changesOf, isSame, redo, type DraftChange } from './draft-changes'
import { refusalOf, textOfRefusal, type Refusal } from './refusal'
import { textsHere } from '#core/session/texts-here'

export interface FormOptions<Draft extends object, Fields extends object> {
  /** Reads the draft that the form begins with, a record of its own that the inputs change. */
  read(): Promise<Draft>
  /** The values of a draft by name. Those that differ from the record as it was read are changes. */
  collect(draft: Draft): Fields
  /** The names of the inputs that are missing or wrong. It may also tidy the draft. */
  check?(draft: Draft): readonly string[]
  /** The sentence when there are such inputs; with '' their marks alone tell it. */
  incomplete?: string
  /** Saves the changed fields; `before` is what all of them were when they were read. */
  write(changed: Partial<Fields>, before: Fields, draft: Draft): Promise<unknown>
  /** Called after a save, unless the operator went elsewhere or typed on. Until it is done, no further save begins. */
  saved?(): unknown
  /** How long the form says that it was saved, in milliseconds. */
  savedFor?: number
  /** Parts of the draft that hold a password, token or key. Their values are not kept when the window closes. */
  secrets?: readonly string[]
  /** Tells the form from others at the same address. */
  place?: string
}

/** Copies a value deeply. Texts, which may be long, need no copy. */
const copyOf = (value: unknown): unknown => (typeof value === 'object' ? JSON.parse(JSON.stringify(value)) : value)
const copyOfDraft = (draft: object): Row =>
  Object.fromEntries(Object.entries(toRaw(draft)).map(([name, value]) => [name, copyOf(value)]))

export function useForm<Draft extends object, Fields extends object>(options: FormOptions<Draft, Fields>) {
  const { check, collect, incomplete = 'Please fill all required fields.', saved, savedFor = 2000 } = options
  const { secrets = [], place = 'form' } = options
  const original = shallowRef({} as Fields)
  /** Counts the records that the page went to. Answers about an earlier one no longer count. */
  let current = 0
  let savedTimer: ReturnType<typeof setTimeout> | undefined
  let kept: KeptTexts | undefined
  /** The unsaved changes that a closed window has left at `address`. */
  let typedBefore: Promise<readonly DraftChange[]> = Promise.resolve([])
  let address = ''
  /** Secrets among those changes, whose values are gone. */
  let lost: readonly DraftChange[] = []
  /** The draft without the operator's changes. Undefined until the page has made its own changes to a new draft. */
  let untouched: Row | undefined
  /** The values of the last save, with what colleagues have changed during it. */
  let sent = { fields: {} as Fields, draft: {} as Row }

  /** A copy of the draft's values, so that later typing doesn't change it. */
  function fieldsOf(draft: Draft): Fields {
    return Object.fromEntries(Object.entries(collect(draft)).map(([name, value]) => [name, copyOf(value)])) as Fields
  }

  const changed = computed((): Partial<Fields> => {
    const before = new Map<string, unknown>(Object.entries(original.value))
    const fields = Object.entries(form.draft ? fieldsOf(form.draft) : {})
    return Object.fromEntries(fields.filter(([name, value]) => !isSame(value, before.get(name)))) as Fields
  })

  const unsaved = (): DraftChange[] =>
    form.draft && untouched ? changesOf(untouched, copyOfDraft(form.draft), secrets) : []
  function toKeep(): readonly DraftChange[] | undefined {
    const typed = unsaved()
    return typed.every(({ isSecret }) => isSecret) ? undefined : [...typed, ...lost]
  }
  function keep(): void {
    if (form.changed.length === 0) form.isBack = false
    if (!untouched) return
    if (form.changed.length) kept?.keep(place, toKeep)
    else kept?.drop(place)
  }

  function lookForTyped(): void {
    // A record that could not be read is asked for again, and its typed changes are here already.
    if (!form.draft && address === location.pathname) return
    if (form.draft) form.giveUp()
    void kept?.close()
    address = location.pathname
    const texts = (kept = textsHere())
    typedBefore = texts.takeOver(place).then((found) => (found.get(place) ?? []) as readonly DraftChange[])
  }

  const form = shallowReactive({
    /** null until the record was read. */
    draft: null as Draft | null,
    readError: '',
    isSaving: false,
    /** True for a moment after a save. */
    wasSaved: false,
    refusal: null as Refusal | null,
    invalid: [] as readonly string[],

    /** The text of a closed window is back: in the draft, or waiting for a record that can't be read. */
    isBack: false,
    /** Secrets were typed as well, and are not back. */
    isPartial: false,
    /** Somebody else has changed the same values since. */
    isContested: false,

    /** The names of the values that differ from the record. */
    get changed(): readonly string[] {
      return Object.keys(changed.value)
    },
    isInvalid: (name: string): boolean => form.invalid.includes(name),
    /** The text under a wrong input: the cluster's reason at the first one, else the input's own `rule`. */
    reasonAt(name: string, rule = 'This is still empty.'): string {
      if (!form.isInvalid(name) || !form.refusal?.sentence) return ''
      if (!form.refusal.fields) return rule
      return form.invalid[0] === name ? textOfRefusal(form.refusal) : ''
    },

    /** Does all that is typed outlive the window? */
    isKept: (): boolean => kept?.isKept() === true && !unsaved().some(({ isSecret }) => isSecret),
    /** Drops what was typed, as the operator knowingly leaves without it. */
    giveUp(): void {
      untouched = undefined
      typedBefore = Promise.resolve([])
      kept?.drop(place)
    },
    discard(): Promise<void> {
      form.giveUp()
      return form.load()
    },
    /** The typed text that waits for a record that can't be read, so that it can be copied. */
    async waitingText(): Promise<string> {
      const texts = (await typedBefore).map(({ now }) => (typeof now === 'string' ? now : JSON.stringify(now)))
      return texts.filter(Boolean).join('\n')
    },

    /** Reads the record anew and drops what was typed. */
    async load(): Promise<void> {
      const own = ++current
      lookForTyped()
      untouched = undefined
      Object.assign(form, { isBack: false, isPartial: false, isContested: false })
      Object.assign(form, { draft: null, readError: '', isSaving: false, wasSaved: false, refusal: null, invalid: [] })
      try {
        const draft = reactive(await options.read()) as Draft
        const changes = await typedBefore
        if (own !== current) return
        let seen: Row = {}
        const { count, isContested } = redo(draft as Row, changes, () => {
          original.value = fieldsOf(draft)
          seen = copyOfDraft(draft)
        })
        form.draft = draft
        lost = changes.filter(({ isSecret }) => isSecret)
        Object.assign(form, { isBack: count > 0, isPartial: lost.length > 0, isContested })
        await nextTick()
        if (own !== current) return
        untouched = seen
        if (changes.length) keep()
      } catch (error) {
        const { length } = await typedBefore
        if (own === current) Object.assign(form, { readError: messageOf(error), isBack: length > 0 })
      }
    },

    async save(): Promise<void> {
      const { draft } = form
      if (!draft || form.isSaving) return
      form.refusal = null
      form.invalid = check?.(draft) ?? []
      if (form.invalid.length > 0) return void (form.refusal = { sentence: incomplete })

      const own = current
      sent = { fields: fieldsOf(draft), draft: copyOfDraft(draft) }
      form.isSaving = true
      try {
        await options.write(changed.value, original.value, draft)
        if (own !== current) return
        original.value = sent.fields
        untouched = sent.draft
        // Kept at once, as the page may go now.
        keep()
        form.wasSaved = true
        clearTimeout(savedTimer)
        savedTimer = setTimeout(() => (form.wasSaved = false), savedFor)
        if (form.changed.length === 0 && !isLeaving()) await saved?.()
      } catch (error) {
        if (own !== current) return
        form.refusal = refusalOf(error, true)
        form.invalid = form.refusal.fields ?? []
      } finally {
        if (own === current) form.isSaving = false
      }
    },

    /** Takes over newer values from the cluster, by the names that the draft has. They don't count as changes. */
    take(stored: Partial<Draft & Fields>): void {
      const { draft } = form
      if (!draft) return
      const typed = new Set(form.changed)
      original.value = { ...original.value, ...stored }
      const news = Object.fromEntries(Object.entries(stored).filter(([name]) => !typed.has(name)))
      Object.assign(draft, news)
      const known = copyOfDraft(news)
      untouched &&= { ...untouched, ...known }
      for (const part of Object.values(sent)) Object.assign(part, known)
    },

    /** Removes the mark of a wrong input once the operator changes it. Every input with a `name` has one. */
    clearInvalid(event: Event): void {
      // The Enter that pressed Save may be released in the wrong input, which has the keyboard by then.
      if (event instanceof KeyboardEvent && event.key === 'Enter') return
      const { name } = event.target as HTMLInputElement
      if (form.isInvalid(name)) form.invalid = form.invalid.filter((other) => other !== name)
    },
  })

  watch(changed, keep)
  useEvent('site:online', () => void (form.readError && form.load()))
  onBeforeUnmount(() => {
    current++
    clearTimeout(savedTimer)
    void kept?.close()
  })
  return form
}

export type Form<Draft extends object> = ReturnType<typeof useForm<Draft, object>>
