import { Logger } from '#core/events/logger'
import { isObject, messageOf } from '#libs/values'
import type { Cluster } from '../../ground/cluster'
import { readType } from '../../model/read-type'
import type { ActionRecord, PinEnd } from '../../model/records'
import type { ActionTypes } from '../../ground/types/action-types'
import { defaultBlockFor } from './default-block'
import { hasAllWords, matchCachedTypes, type Limits } from './match-cached-types'
import type { OfferedType } from './offered-type'
import { sortResultsByMatchQuality, takenFirst, type Knowledge } from './ranking'
import { forcedBody, searchBody } from './search-body'

export interface TypeSearchOptions {
  cluster: Pick<Cluster, 'request'>
  types: Pick<ActionTypes, 'types' | 'getAllTypeValues'>
  blocks: ReadonlyMap<string, ActionRecord>
  /** The pin for which the new block is made. */
  end: PinEnd | null
  /** How often each block type follows that pin. */
  usual: Promise<Knowledge | null>
}

/** Shows the found types. Answers false, and shows nothing, once another text is wanted. */
type Show = (types: readonly OfferedType[]) => boolean

const SHOWN = 10

const log = new Logger('BlueprintFlowAnswer')

/** The block that decides what may follow. Of a branch it is the block behind its first wire. */
export function findPreviousActionableAction(
  blocks: ReadonlyMap<string, ActionRecord>,
  guid: string | undefined,
): ActionRecord | null {
  const seen = new Set<string>()
  for (let at = guid; at && !seen.has(at);) {
    seen.add(at)
    const block = blocks.get(at)
    if (!block || !/_(multiple|branch|elseif)$/.test(block.type)) return block ?? null
    at = block.out_pins[0]?.action_guid
  }
  return null
}

/** Finds block types for one opened picker. */
export function createTypeSearch({ cluster, types, blocks, end, usual }: TypeSearchOptions) {
  const previous = findPreviousActionableAction(blocks, end?.action._meta.guid)
  const onCanvas = [...blocks.values()]
  const pages = onCanvas.filter(({ type }) => type === 'uicomponent_page')
  const limits: Limits = {
    origin: end,
    previousType: previous?.type ?? null,
    allowUiComponents: onCanvas.some(({ type }) => /^(ui)?component/.test(type)),
    templates: [...new Set(pages.flatMap(({ template_guid }) => (template_guid ? String(template_guid) : [])))],
  }

  let forced: Promise<readonly OfferedType[]> | undefined

  async function request(body: object): Promise<OfferedType[] | null> {
    const answer = await cluster.request('POST', 'blueprintactiontypes/search', { body }).catch((error: unknown) => {
      log.error('searchMatchingItems: Could not find blueprintactiontypes', messageOf(error))
      return null
    })
    return Array.isArray(answer) ? answer.flatMap((row) => readType(row) ?? []) : null
  }

  /** The fixed values of a pin that takes no others, each offered as a block that holds it. */
  async function getForcedType(): Promise<readonly OfferedType[]> {
    const pins = end && previous && types.types[previous.type]?.[`${end.method}_pins`]
    const pin = pins?.find(({ id }) => id === end?.pin.id)
    if (!end || !pin?.forced) return []
    const [type] = (await request(forcedBody(end, pin.type))) ?? []
    if (!type) {
      forced = undefined
      return []
    }
    log.info('Canceling regular matching items due to forced values on pin.')
    return [pin.forced_options ?? []].flat().map((option) => {
      const fields = isObject(option) ? option : { value: option }
      const value = 'value' in fields ? { default_value: fields.value } : {}
      return { ...type, _source: { group: pin.state || pin.id, ...fields, ...value } }
    })
  }

  const isUsual = ({ type = '' }: OfferedType) => (end ? type === defaultBlockFor(end) : type.endsWith('_default'))

  /** The types with the best first. Of equally good ones the usual type wins, then one that the cluster found. */
  function bestOf(
    found: readonly OfferedType[],
    search: string,
    knowledge: Knowledge | null = null,
    known: readonly OfferedType[] = [],
  ): readonly OfferedType[] {
    const weight = (type: OfferedType) => (isUsual(type) ? 2 : Number(known.includes(type)))
    return takenFirst(sortResultsByMatchQuality(found, search, knowledge, weight), end).slice(0, SHOWN)
  }

  return {
    /** Shows known types at once, then those that the cluster finds. Answers the type if only one can follow. */
    async searchMatchingItems(search: string, show: Show, allWords = false): Promise<OfferedType | undefined> {
      const values = await (forced ??= getForcedType())
      if (values.length) return void show(values)

      const near = matchCachedTypes(types.getAllTypeValues().values(), search, limits)
      if (near.length) show(bestOf(near, search))
      const [answer, knowledge] = await Promise.all([request(searchBody(search, limits)), usual])
      if (!answer && !near.length) throw new Error('No block types to show')

      const known = (answer ?? []).filter((type) => !allWords || hasAllWords(type, search))
      const all = new Map([...near, ...known].map((type) => [type.type, type]))
      const found = bestOf([...all.values()], search, knowledge, known)
      const isShown = show(found)
      return answer && isShown && !search && found.length === 1 ? found[0] : undefined
    },
  }
}
