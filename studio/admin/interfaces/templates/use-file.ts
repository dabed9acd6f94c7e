import { Refused } from '#components/form/refusal'
import { useForm } from '#components/form/use-form'
import { numberOf, valueAt, type Row } from '#components/format/row'
import { isObject } from '#libs/values'

const NEWER = 'The file has been changed since reading it. Tap save to overwrite the changes.'

interface FileOptions<Draft> {
  /** The record as the cluster has it by now; one without `_meta` is still to be made. */
  read(): Promise<Row>
  /** What of it is edited here. */
  draftOf(record: Row): Draft
  /** Refuses what could not work, before anything is sent. */
  check?(draft: Draft): void
  /** Stores the text, and answers the record that holds it. `record` is the last one that is known. */
  store(draft: Draft, record: Row): Promise<unknown>
  /** Said when the cluster answers nothing. */
  unanswered: string
  saved?(): void
}

const updatedOf = (record: Row) => numberOf(valueAt(record, '_meta.updated'))

/** A text of the cluster in a window of its own. What was stored since it was read is replaced only by a second save. */
export function useFile<Draft extends { code: string }>(options: FileOptions<Draft>) {
  const { read, draftOf, check, store, unanswered, saved } = options
  let record: Row = {}
  let isWarned = false
  const isForeign = (stored: Row, own: Draft) => {
    const { code } = draftOf(stored)
    return code !== own.code && (updatedOf(stored) > updatedOf(record) || code !== draftOf(record).code)
  }

  const form = useForm<Draft, Draft>({
    async read() {
      record = await read()
      return draftOf(record)
    },
    collect: (draft) => ({ ...draft }),
    async write(changed, before) {
      const draft = { ...before, ...changed }
      check?.(draft)
      const stored = record._meta ? await read().catch(() => null) : null
      if (stored && !isWarned && isForeign(stored, draft)) {
        isWarned = true
        throw new Refused(NEWER)
      }
      const reply = await store(draft, stored ?? record)
      if (!isObject(reply)) throw new Refused(unanswered)
      record = reply
      isWarned = false
    },
    saved,
  })
  void form.load()
  return form
}
