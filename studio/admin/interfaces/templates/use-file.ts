import { Refused } from '#components/form/refusal'
import { othersHaveWritten } from '#components/form/save-beside-others'
import { useForm } from '#components/form/use-form'
import { numberOf, valueAt, type Row } from '#components/format/row'
import { isObject } from '#libs/values'

const NEWER = 'The file has been changed since reading it. Tap save to overwrite the changes.'

interface FileOptions<Draft> {
  /** The record as the cluster has it by now; one without `_meta` is still to be made. */
  read(): Promise<Row | null>
  /** What to begin with when it can't be read. */
  known?: Row
  /** What of it is edited here. */
  draftOf(record: Row): Draft
  /** Refuses what could not work, before anything is sent. `record` is the last one that is known, here and below. */
  check?(draft: Draft, record: Row): void
  /** Stores the text, and answers the record that holds it. */
  store(draft: Draft, record: Row): Promise<unknown>
  /** Said when the cluster answers nothing. */
  unanswered: string
  /** Tells it from the other files of the page. */
  place: string
  saved?(): void
}

const updatedOf = (record: Row) => numberOf(valueAt(record, '_meta.updated'))
const isSame = (a: object, b?: object) => JSON.stringify(a) === JSON.stringify(b)

/** A text of the cluster in a window of its own. What was stored since it was read is replaced only by a second save. */
export function useFile<Draft extends { code: string }>(options: FileOptions<Draft>) {
  const { read, known, draftOf, check, store, unanswered, place, saved } = options
  let record: Row = {}
  /** Theirs, as the operator was told of it: the next save may replace that, and nothing newer. */
  let told: Draft | undefined
  /** What may be stored by now, though nobody answered so. */
  let sent: Draft | undefined

  function isForeign(stored: Row, own: Draft, before: Draft): boolean {
    const found = draftOf(stored)
    if ([own, sent, told].some((one) => isSame(found, one))) return false
    return updatedOf(stored) > updatedOf(record) || !isSame(found, before)
  }

  /** Answers the record as it is stored by now. */
  async function refuseTheirs(own: Draft, before: Draft): Promise<Row | null> {
    const stored = await read().catch(() => null)
    if (!stored || !isForeign(stored, own, before)) return stored
    told = draftOf(stored)
    // Of what wasn't changed here, theirs stays.
    form.take(told)
    throw new Refused(NEWER)
  }

  const form = useForm<Draft, Draft>({
    async read() {
      const found = await read().catch((error: unknown) => {
        if (!known) throw error
      })
      record = found || known || {}
      if (!found && !known) throw new Error(unanswered)
      return draftOf(record)
    },
    collect: (draft) => ({ ...draft }),
    async write(changed, before) {
      const draft = { ...before, ...changed }
      check?.(draft, record)
      const stored = record._meta ? await refuseTheirs(draft, before) : null
      const began = performance.now()
      sent = draft
      const reply = await store(draft, stored ?? record)
      if (!isObject(reply)) throw new Refused(unanswered)
      record = reply
      sent = told = undefined
      // Who saved at the same moment knew nothing of this text, and may have replaced it.
      await othersHaveWritten(began)
      await refuseTheirs(draft, draft)
    },
    saved,
    place,
  })
  void form.load()
  return form
}
