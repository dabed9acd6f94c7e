import { refuseToReplace } from '#components/form/ask-to-replace'
import { othersHaveWritten } from '#components/form/save-beside-others'
import { useForm } from '#components/form/use-form'
import { watch } from 'vue'

const NEWER = 'This code was changed elsewhere while you were editing. Saving again replaces that version with yours.'

interface CodeOptions<Draft, Fields> {
  /** The cluster's path of the record. The page shows another one as soon as it changes. */
  path(): string
  read(path: string): Promise<Draft>
  /** The fields that are edited here. */
  collect(draft: Draft): Fields
  /** Stores all fields. */
  write(path: string, fields: Fields): Promise<unknown>
}

/** The form of a code that the cluster takes whole. A version that the operator doesn't know isn't replaced unasked. */
export function useCode<Draft extends { code: string }, Fields extends object>(options: CodeOptions<Draft, Fields>) {
  const { path, read, collect, write } = options
  const known = new Set<string>()

  function refuseTheirs(draft: Draft): void {
    const stored = JSON.stringify(collect(draft))
    if (known.has(stored)) return
    known.add(stored)
    refuseToReplace({ ...draft }, ['code'], NEWER)
  }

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
      // The operator's own code is no stranger's, even if its answer is lost and nobody knows whether it was stored.
      known.add(JSON.stringify(before)).add(own)
      refuseTheirs(await read(at))
      const began = performance.now()
      await write(at, fields)
      known.clear()
      known.add(own)
      // A colleague who saved at the same moment knew nothing of this code, and may have replaced it.
      await othersHaveWritten(began)
      const stored = await read(at).catch(() => null)
      if (stored) refuseTheirs(stored)
    },
    savedFor: 1500,
  })
  watch(path, form.load, { immediate: true })
  return form
}
