import { useRecord, type RecordOptions, type RecordReading } from './use-record'

type Rows<Entry> = readonly Entry[]
type Request = (path: string) => Promise<unknown>

export interface ListReading<Entry> extends RecordReading<Rows<Entry>> {
  /**
   * Changes the list on the cluster, then shows it as it is there by now. `expected` gives the list to show until it
   * can be read again. It works like `run`, but changes of several names wait for each other. The page may show another
   * list by then, so `request` is told the path of the one that was meant.
   */
  change(name: string, request: Request, expected: (list: Rows<Entry>) => Rows<Entry>): Promise<boolean>
}

/** A list that the cluster gives whole, and of which single entries are added and removed. */
export function useList<Entry>(options: RecordOptions<Rows<Entry>>): ListReading<Entry> {
  const list = useRecord(options)
  let last: Promise<unknown> = Promise.resolve()

  return Object.assign(list, {
    async change(name: string, request: Request, expected: (list: Rows<Entry>) => Rows<Entry>) {
      let isKnown = true
      const isDone = await list.run(name, () => {
        const path = options.path()
        const change = last.then(async () => {
          await request(path)
          return options.read(path).catch(() => {
            isKnown = false
            return list.value ? expected(list.value) : undefined
          })
        })
        last = change.catch(() => {})
        return change
      })
      // The expected list may not be the whole one. The next reading brings that, or says that it failed.
      if (isDone && !isKnown) void list.load()
      return isDone
    },
  })
}
