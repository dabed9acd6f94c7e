import { messageOf } from '#libs/values'
import { openDB, type DBSchema, type IDBPDatabase } from 'idb'
import { Logger } from '../events/logger'

export interface KeptTextsOptions {
  readonly host: string
  readonly user: string
  /** The name under which earlier versions of the studio kept the texts. */
  readonly username: string
  /** The page that the texts belong to: a blueprint, or the address of a form. */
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
/** The pause between two writes while somebody types. It is longer for a long text, which takes its time to write. */
const PAUSE_MS = 250
const LONGEST_PAUSE_MS = 5000
const LETTERS_PER_MS = 5000
/** How long a page waits for a database that doesn't answer. */
const PATIENCE_MS = 5000

/** The name of the lock that a window holds while it shows the texts. The browser frees it when the page dies. */
const lockOf = (session: string): string => `kelm-texts-${session}`
const allOf = (page: string): IDBKeyRange => IDBKeyRange.bound([page], [page, []])
const keyOf = ({ page, session, place }: KeptText): [string, string, string] => [page, session, place]

/**
 * Keeps unsaved texts on this device, so that they outlive the window, the studio and a power cut. Each text has a
 * place on its page, by which the next visit finds where it belongs. Callers leave out secrets, which belong on no
 * disk.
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
      // The browser closes the database when the disk is full. The next text tries again.
      terminated: () => (db = opening = undefined),
    })
  }

  /**
   * Writes to the disk itself: the device may lose its power, and the text is nowhere else. Answers the number of
   * letters.
   */
  function write(place: string, typed: unknown): number {
    const row = { page: page(), session, place, user, typed: Date.now(), text: JSON.stringify(typed) }
    const tx = db?.transaction('texts', 'readwrite', { durability: 'strict' })
    const change = typed === undefined ? tx?.store.delete(keyOf(row)) : tx?.store.put(row)
    change?.catch(() => {})
    // Committed by hand, as the page may be gone before the database answers.
    tx?.commit()
    tx?.done.catch(failed)
    return typed === undefined ? 0 : row.text.length
  }

  function flush(): void {
    clearTimeout(timer)
    timer = undefined
    if (!db) return void (waiting.size && !isClosed && open().then(() => db && flush()))
    let letters = 0
    for (const [place, read] of waiting) letters += write(place, read())
    // Not by the time that it took: on a busy machine a short text would wait, and be lost in a crash.
    pause = Math.min(Math.max(PAUSE_MS, letters / LETTERS_PER_MS), LONGEST_PAUSE_MS)
    waiting.clear()
  }
  window.addEventListener('pagehide', flush)

  /** The texts that this user typed in closed windows, the newest first. */
  async function left(range?: IDBKeyRange): Promise<KeptText[]> {
    await open()
    const rows = (await db?.getAll('texts', range)) ?? []
    const others = rows.filter((row) => [user, username].includes(row.user) && row.session !== session)
    if (!others.length) return others
    // The locks are read after the texts, because a window that has written a text holds its lock until the end.
    const { held = [] } = await navigator.locks.query()
    const isAlive = new Set(held.map(({ name }) => name))
    return others.filter((row) => !isAlive.has(lockOf(row.session))).sort((a, b) => b.typed - a.typed)
  }

  return {
    /** The places of the page that have texts to take over. */
    async places(): Promise<readonly string[]> {
      const texts = await left(allOf(page())).catch(() => [])
      return [...new Set(texts.map(({ place }) => place))]
    },

    /** All pages that have texts to take over. */
    async pages(): Promise<readonly string[]> {
      const texts = await left().catch(() => [])
      return [...new Set(texts.map((text) => text.page))]
    },

    /** Keeps the text of a place. `read` is called soon, and answers undefined when there is nothing to keep. */
    keep(place: string, read: () => unknown): void {
      waiting.set(place, read)
      stored.add(place)
      timer ??= setTimeout(flush, pause)
    },

    /** Deletes the text of a place, as it was saved or thrown away. */
    drop(place: string): void {
      if (!stored.delete(place)) return
      waiting.set(place, () => undefined)
      flush()
    },

    /**
     * Takes over what earlier windows left of the page, or of one place of it. The result has the texts by place. Of
     * several texts for one place the newest comes; the others wait for their turn.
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

    /** Do texts reach the disk? */
    isKept: (): boolean => db !== undefined && !hasFailed,

    /** Writes what the fields hold now and leaves it to the next visit: the page may remove its fields next. */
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
