import { messageOf } from '#libs/values'
import { openDB, type DBSchema, type IDBPDatabase } from 'idb'
import { Logger } from '../events/logger'

export interface KeptTextsOptions {
  readonly host: string
  readonly user: string
  /** Earlier versions of the studio kept the texts under it. */
  readonly username: string
  /** Whose texts these are, as a blueprint or the address of a form. */
  page(): string
}

interface KeptText {
  page: string
  session: string
  place: string
  user: string
  typed: number
  /** JSON */
  text: string
}

interface TextsSchema extends DBSchema {
  texts: { key: [page: string, session: string, place: string]; value: KeptText }
}

const log = new Logger('Texts')
/** While somebody types, so often what they have typed is kept. Of a long text, which takes its time, less often. */
const PAUSE_MS = 250
const LONGEST_PAUSE_MS = 5000
const PAUSE_PER_WORK = 20
/** A database that doesn't answer keeps nobody from working. */
const PATIENCE_MS = 5000

/** Held for as long as the texts are on somebody's screen. The browser frees it when the page dies. */
const lockOf = (session: string): string => `kelm-texts-${session}`
const allOf = (page: string): IDBKeyRange => IDBKeyRange.bound([page], [page, []])
const keyOf = ({ page, session, place }: KeptText): [string, string, string] => [page, session, place]

/**
 * Keeps on this device what is typed and not saved, so that it outlives the window, the studio and a power cut. Each text
 * has a place on its page, by which the next visit finds where it belongs. Secrets are for no disk: whoever calls this
 * leaves them out.
 */
export function createKeptTexts({ host, user, username, page }: KeptTextsOptions) {
  const session = crypto.randomUUID()
  const waiting = new Map<string, () => unknown>()
  /** Places with a text in the database, or on its way there. */
  const stored = new Set<string>()
  let timer: ReturnType<typeof setTimeout> | undefined
  let pause = PAUSE_MS
  let db: IDBPDatabase<TextsSchema> | undefined
  let release = () => {}
  let holding: Promise<void> | undefined
  let opening: Promise<void> | undefined
  let isClosed = false
  let hasFailed = false

  function failed(error: unknown): void {
    hasFailed = true
    log.warn('Typed texts are not kept on this device:', messageOf(error))
  }

  const hold = () =>
    new Promise<void>((resolve, reject) => {
      const held = () => new Promise<void>((done) => (resolve(), (release = done)))
      navigator.locks.request(lockOf(session), held).catch(reject)
    })
  const open = (): Promise<void> =>
    (opening ??= openAsOwn().catch((error: unknown) => {
      opening = undefined
      failed(error)
    }))

  async function openAsOwn(): Promise<void> {
    await (holding ??= hold())
    db = await openDB<TextsSchema>(`kelm-typed-texts-${host.toLowerCase()}`, 1, {
      upgrade: (opened) => void opened.createObjectStore('texts', { keyPath: ['page', 'session', 'place'] }),
      // The browser closes it when the disk is full. The next text tries again.
      terminated: () => (db = opening = undefined),
    })
  }

  /** On the disk itself: the device may lose its power, and the text is nowhere else. */
  function write(place: string, typed: unknown): void {
    const row = { page: page(), session, place, user, typed: Date.now(), text: JSON.stringify(typed) }
    const tx = db?.transaction('texts', 'readwrite', { durability: 'strict' })
    const change = typed === undefined ? tx?.store.delete(keyOf(row)) : tx?.store.put(row)
    change?.catch(() => {})
    // By hand: the page may be gone before the database answers.
    tx?.commit()
    tx?.done.catch(failed)
  }

  function flush(): void {
    clearTimeout(timer)
    timer = undefined
    if (!db) return void (waiting.size && !isClosed && open().then(() => db && flush()))
    const began = performance.now()
    for (const [place, read] of waiting) write(place, read())
    pause = Math.min(Math.max(PAUSE_MS, (performance.now() - began) * PAUSE_PER_WORK), LONGEST_PAUSE_MS)
    waiting.clear()
  }
  window.addEventListener('pagehide', flush)

  /** What this user typed in windows that are gone, the newest first. */
  async function left(range?: IDBKeyRange): Promise<KeptText[]> {
    await open()
    const rows = (await db?.getAll('texts', range)) ?? []
    const others = rows.filter((row) => [user, username].includes(row.user) && row.session !== session)
    if (!others.length) return others
    // Asked for after the texts: whoever has written one holds a lock until the end.
    const { held = [] } = await navigator.locks.query()
    const isAlive = new Set(held.map(({ name }) => name))
    return others.filter((row) => !isAlive.has(lockOf(row.session))).sort((a, b) => b.typed - a.typed)
  }

  return {
    /** Where there are texts to take over. */
    async places(): Promise<readonly string[]> {
      const texts = await left(allOf(page())).catch(() => [])
      return [...new Set(texts.map(({ place }) => place))]
    },

    /** All pages where there are some. */
    async pages(): Promise<readonly string[]> {
      const texts = await left().catch(() => [])
      return [...new Set(texts.map((text) => text.page))]
    },

    /** `read` is called soon; undefined when there is nothing to keep. */
    keep(place: string, read: () => unknown): void {
      waiting.set(place, read)
      stored.add(place)
      timer ??= setTimeout(flush, pause)
    },

    /** It was saved, or thrown away. */
    drop(place: string): void {
      if (!stored.delete(place)) return
      waiting.set(place, () => undefined)
      flush()
    },

    /**
     * What was left of the page, or of one place of it, by place. From now on it is kept here. Of several texts for one
     * place the newest comes; the others wait for their turn.
     */
    async takeOver(wanted?: string): Promise<ReadonlyMap<string, unknown>> {
      const texts = new Map<string, unknown>()
      try {
        const none = new Promise<[]>((resolve) => setTimeout(resolve, PATIENCE_MS, []))
        const rows = await Promise.race([left(allOf(page())), none])
        const isFree = ({ place }: KeptText) => !stored.has(place) && (!wanted || place === wanted)
        if (!rows.some(isFree)) return texts
        const tx = db!.transaction('texts', 'readwrite', { durability: 'strict' })
        for (const row of rows) {
          // Another window may have been faster.
          if (!isFree(row) || !(await tx.store.getKey(keyOf(row)))) continue
          void tx.store.delete(keyOf(row))
          void tx.store.put({ ...row, user, session })
          stored.add(row.place)
          texts.set(row.place, JSON.parse(row.text))
        }
        await tx.done
      } catch (error) {
        failed(error)
      }
      return texts
    },

    /** Whether texts reach the disk. */
    isKept: (): boolean => db !== undefined && !hasFailed,

    /** What is kept by now is left to the next visit, as it stands: the page may take its fields away next. */
    async close(): Promise<void> {
      if (isClosed) return
      isClosed = true
      window.removeEventListener('pagehide', flush)
      if (!db) await (waiting.size ? open() : opening)
      flush()
      db?.close()
      db = undefined
      release()
    },
  }
}

export type KeptTexts = ReturnType<typeof createKeptTexts>
