import { contestedFields, refuseToReplace } from '#components/form/ask-to-replace'
import { Refused } from '#components/form/refusal'
import { othersHaveWritten } from '#components/form/save-beside-others'
import { useForm } from '#components/form/use-form'
import { numberOf, valueAt, type Row } from '#components/format/row'
import { isObject } from '#libs/values'

const NEWER = 'The file has been changed since reading it. Tap save to overwrite the changes.'

interface FileOptions<Draft> {
  /** The record as the cluster has it by now; one without `_meta` is still to be made. */
  read(): Promise<Row | null>
  /** The record to begin with when it can't be read. */
  known?: Row
  /** The part of the record that is edited here. */
  draftOf(record: Row): Draft
  /** Refuses a text that could not work, before it is sent. `record` is the last one that is known, here and below. */
  check?(draft: Draft, record: Row): void
  /** Stores the text, and answers the record that holds it. */
  store(draft: Draft, record: Row): Promise<unknown>
  /** The message when the cluster answers nothing. */
  unanswered: string
  /** Tells the file from others of the page. */
  place: string
  saved?(): void
}

const updatedOf = (record: Row) => numberOf(valueAt(record, '_meta.updated'))
const isSame = (a: object, b?: object) => JSON.stringify(a) === JSON.stringify(b)

/** The form of a text in a window of its own. A newer text of somebody else is replaced only by a second save. */
export function useFile<Draft extends { code: string }>(options: FileOptions<Draft>) {
  const { read, known, draftOf, check, store, unanswered, place, saved } = options
  let record: Row = {}
  /** The colleague's text that the operator was told of. The next save may replace it, and nothing newer. */
  let told: Draft | undefined
  /** The text that was sent last. It may be stored by now, even without an answer. */
  let sent: Draft | undefined

  function isForeign(stored: Row, own: Draft, before: Draft): boolean {
    const found = draftOf(stored)
    if ([own, sent, told].some((one) => isSame(found, one))) return false
    return updatedOf(stored) > updatedOf(record) || !isSame(found, before)
  }

  /** Refuses to replace a colleague's text that the operator doesn't know. Otherwise answers the stored record. */
  async function refuseTheirs(own: Draft, before: Draft): Promise<Row | null> {
    const stored = await read().catch(() => null)
    if (!stored || !isForeign(stored, own, before)) return stored
    told = draftOf(stored)
    // Where nothing was changed here, the colleague's values stay.
    form.take(told)
    const theirs = { ...told }
    return refuseToReplace(theirs, contestedFields(theirs, { ...before }, { ...form.draft }), NEWER)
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
      // A colleague who saved at the same moment knew nothing of this text, and may have replaced it.
      await othersHaveWritten(began)
      await refuseTheirs(draft, draft)
    },
    saved,
    place,
  })
  void form.load()
  return form
}
