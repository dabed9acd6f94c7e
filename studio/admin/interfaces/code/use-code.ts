import { Refused } from '#components/form/refusal'
import { useForm } from '#components/form/use-form'
import { watch } from 'vue'

const NEWER = 'This code was changed elsewhere while you were editing. Saving again replaces that version with yours.'

interface CodeOptions<Draft, Fields> {
  /** Where the record is: the page shows another one as soon as it changes. */
  path(): string
  read(path: string): Promise<Draft>
  /** What is edited here. */
  collect(draft: Draft): Fields
  /** Stores all of it. */
  write(path: string, fields: Fields): Promise<unknown>
}

/** A code that the cluster takes whole. A version that the operator doesn't know of is not replaced unasked. */
export function useCode<Draft extends { code: string }, Fields extends object>(options: CodeOptions<Draft, Fields>) {
  const { path, read, collect, write } = options
  const known = new Set<string>()

  const form = useForm<Draft, Fields>({
    read() {
      known.clear()
      return read(path())
    },
    collect,
    async write(changed, before) {
      const at = path()
      const fields = { ...before, ...changed }
      const own = JSON.stringify(fields)
      known.add(JSON.stringify(before))
      const stored = JSON.stringify(collect(await read(at)))
      if (stored !== own && !known.has(stored)) {
        known.add(stored)
        throw new Refused(NEWER)
      }
      // Stored or not when the answer is lost: it is no stranger's.
      known.add(own)
      await write(at, fields)
      known.clear()
      known.add(own)
    },
    savedFor: 1500,
  })
  watch(path, form.load, { immediate: true })
  return form
}
