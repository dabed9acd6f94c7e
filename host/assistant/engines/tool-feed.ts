import { readText, TooLongError } from '#libs/read-text'
import { causeOf, messageOf, textOf } from '#libs/values'
import { readFileSync } from 'node:fs'
import { replaceFile } from '../../lib/replace-file'
import type { Logger } from '../../lib/types'
import type { EngineId, EngineTools } from './contract'
import { fieldsIn } from './records'
import { BUNDLED, listInForce, mayFollow, parseList, partFor, PUBLIC_KEY, verifySigned } from './tool-list'
import type { EngineToolList } from './tool-list'

const FILE = 'engine-tools.json'
const MOST_BYTES = 256 * 1024
const ANSWER_WITHIN_MS = 15_000

/**
 * The list of tools in force: the newest of the studio's own, the one that was kept and the one that the update feed has.
 * Whatever goes wrong leaves it as it was.
 */
export function createToolFeed({
  fetch,
  baseUrl,
  keptAt,
  floorFor,
  log,
  publicKey = PUBLIC_KEY,
}: {
  fetch: typeof globalThis.fetch
  /** The address of the update feed; the list's name is added to it. */
  baseUrl: string
  /** The file that keeps the last list, with its signature: it is verified at every start. */
  keptAt: string
  /** The oldest version that the studio itself runs; null: there is no such engine. */
  floorFor(id: string): { min: string } | null
  log: Logger
  publicKey?: string | null
}) {
  const believed = (text: string, signature: unknown): EngineToolList | null =>
    verifySigned(text, signature, publicKey) ? parseList(text) : null

  function readKept(): EngineToolList | null {
    if (publicKey === null) return null
    try {
      const { list, signature } = fieldsIn(readFileSync(keptAt, 'utf8'))
      return believed(textOf(list), signature)
    } catch {
      return null
    }
  }
  const kept = readKept()
  let fetched: EngineToolList | null = null

  function keep(list: string, signature: string): void {
    try {
      replaceFile(keptAt, JSON.stringify({ list, signature }), 0o600)
    } catch (error) {
      log.warn("could not keep the engines' tool list:", messageOf(error))
    }
  }

  /** Null: the feed has none, or one that is too long to be one. */
  async function download(name: string): Promise<string | null> {
    const answer = await fetch(baseUrl + name, { cache: 'no-store', signal: AbortSignal.timeout(ANSWER_WITHIN_MS) })
    if (!answer.ok) return null
    try {
      return await readText(answer, MOST_BYTES)
    } catch (error) {
      if (error instanceof TooLongError) return null
      throw error
    }
  }

  async function take(): Promise<boolean> {
    const text = await download(FILE)
    const signature = text === null ? null : (await download(`${FILE}.sig`))?.trim()
    if (text === null || signature == null) return false
    const list = believed(text, signature)
    if (!list) {
      log.warn("the engines' tool list from the feed did not verify; keeping the one in force")
      return false
    }
    const earlier = fetched ?? kept
    if (!mayFollow(list, earlier, Date.now())) {
      log.warn(
        "the engines' tool list from the feed is older than the one kept, or dated ahead; keeping the one in force",
      )
      return false
    }
    fetched = list
    keep(text, signature)
    if (earlier?.issued === list.issued) return false
    log.info("the engines' tool list of", list.issued, 'is in force')
    return true
  }

  const list = (): EngineToolList => listInForce([BUNDLED, kept, fetched].filter((one) => one !== null))
  const slice = (id: string): EngineTools | null => {
    const floor = floorFor(id)
    return floor && partFor(list(), id as EngineId, floor)
  }
  return {
    list,
    /** An engine's part of the list; null: it has none. */
    slice,
    /** Looks for a newer list. Answers whether there was one; never fails. */
    async refresh(): Promise<boolean> {
      if (publicKey === null) return false
      try {
        return await take()
      } catch (error) {
        log.warn("could not fetch the engines' tool list:", messageOf(causeOf(error)))
        return false
      }
    },
  }
}
