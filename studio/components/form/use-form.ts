// What every form page does with its record: reads it, tells what was changed, checks and saves it.
//
//   const form = useForm({
//     read: async () => draftOf(await ClusterSocket.request('GET', path)),
//     check: (draft) => (draft.name ? [] : ['name']),
//     write: (draft) => ClusterSocket.request('PUT', path, { body: setFields(draft) }),
//     saved: () => router.push(list),
//     collect: (draft) => draft,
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

import { eventhub } from '#core/eventhub'
import { messageOf } from '#libs/values'
import { computed, onBeforeUnmount, reactive, shallowReactive, shallowRef } from 'vue'
import { refusalOf, type Refusal } from './refusal'

export interface FormOptions<Draft extends object> {
  /** What the form begins with: a record of its own, which the inputs change. */
  read(): Promise<Draft>
  /** The names of the inputs that are missing or wrong. It may also tidy the draft. */
  check?(draft: Draft): readonly string[]
  /** Said when there are such inputs. */
  incomplete?: string
  write(draft: Draft): Promise<unknown>
  /** After a save, unless the operator went elsewhere meanwhile. Until it is done, the form is not saved again. */
  saved?(): unknown
  /** What counts as a change, by name. Without it the form doesn't tell of unsaved changes. */
  collect?(draft: Draft): object
}

export function useForm<Draft extends object>(options: FormOptions<Draft>) {
  const { check, incomplete = 'Please fill all required fields.', saved, collect } = options
  const original = shallowRef<ReadonlyMap<string, string>>(new Map())
  /** Counts the records that the page went to: what was asked for an earlier one no longer counts. */
  let current = 0

  const textsOf = (draft: Draft) =>
    new Map(Object.entries(collect?.(draft) ?? {}).map(([name, value]) => [name, JSON.stringify(value) ?? '']))

  const changed = computed((): ReadonlySet<string> => {
    const entries = form.draft ? [...textsOf(form.draft)] : []
    return new Set(entries.filter(([name, text]) => original.value.get(name) !== text).map(([name]) => name))
  })

  const form = shallowReactive({
    /** null until the record was read. */
    draft: null as Draft | null,
    readError: '',
    isSaving: false,
    refusal: null as Refusal | null,
    invalid: [] as readonly string[],

    get changed(): ReadonlySet<string> {
      return changed.value
    },
    isInvalid: (name: string): boolean => form.invalid.includes(name),

    /** Reads the record anew and drops what was typed. */
    async load(): Promise<void> {
      const own = ++current
      Object.assign(form, { draft: null, readError: '', isSaving: false, refusal: null, invalid: [] })
      try {
        const draft = reactive(await options.read()) as Draft
        if (own !== current) return
        original.value = textsOf(draft)
        form.draft = draft
      } catch (error) {
        if (own === current) form.readError = messageOf(error)
      }
    },

    async save(): Promise<void> {
      const { draft } = form
      if (!draft || form.isSaving) return
      form.refusal = null
      form.invalid = check?.(draft) ?? []
      if (form.invalid.length > 0) return void (form.refusal = { sentence: incomplete })

      const own = current
      const sent = textsOf(draft)
      form.isSaving = true
      try {
        await options.write(draft)
        if (own !== current) return
        original.value = sent
        await saved?.()
      } catch (error) {
        if (own !== current) return
        form.refusal = refusalOf(error)
        form.invalid = form.refusal.fields ?? []
      } finally {
        if (own === current) form.isSaving = false
      }
    },

    /** For every input with a `name`: whoever changes it is done with its mark. */
    clearInvalid(event: Event): void {
      // The Enter that pressed Save is released in the wrong input, which has got the keyboard by then.
      if (event instanceof KeyboardEvent && event.key === 'Enter') return
      const { name } = event.target as HTMLInputElement
      if (form.isInvalid(name)) form.invalid = form.invalid.filter((other) => other !== name)
    },
  })

  const retry = () => void (form.readError && form.load())
  eventhub.on('site:online', retry)
  onBeforeUnmount(() => {
    current++
    eventhub.off('site:online', retry)
  })
  return form
}

export type Form<Draft extends object> = ReturnType<typeof useForm<Draft>>
