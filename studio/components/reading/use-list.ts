import { useRecord, type RecordOptions, type RecordReading } from './use-record'

type Rows<Entry> = readonly Entry[]

export interface ListReading<Entry> extends RecordReading<Rows<Entry>> {
  /**
   * Changes the list on the cluster, then shows it as it is there by now; `expected` is what to show where it can't be
   * read again. As `run`, but changes of several names wait for each other.
   */
  change(name: string, request: () => Promise<unknown>, expected: (list: Rows<Entry>) => Rows<Entry>): Promise<boolean>
}

/** A list that the cluster gives whole, and of which single entries are added and removed. */
export function useList<Entry>(options: RecordOptions<Rows<Entry>>): ListReading<Entry> {
  const list = useRecord(options)
  let last: Promise<unknown> = Promise.resolve()

  return Object.assign(list, {
    change: (name: string, request: () => Promise<unknown>, expected: (list: Rows<Entry>) => Rows<Entry>) =>
      list.run(name, () => {
        const path = options.path()
        const change = last.then(async () => {
          await request()
          return options.read(path).catch(() => expected(list.value ?? []))
        })
        last = change.catch(() => {})
        return change
      }),
  })
}
