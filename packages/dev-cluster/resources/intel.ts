import { ApiError } from '../errors'
import { requirePermission } from '../rights'
import { recordIn, type Answer, type Resource } from '../routes'
import { wordsOf } from '../search/words'

/** Something that an agent found out about the blueprints, with what it rests on. */
export interface Learning {
  title: string
  body?: string
  kind: string
  confidence: string
  tags: string[]
  blueprint_guids: string[]
  /** Places in blueprints or files, as "orders.bp:148" */
  source_refs: string[]
  /** Unix seconds */
  observed_at: number
  recorded_by?: string
  recorded_by_guid: string
}

const PATH = 'blueprintactions/intel'
const SCHEMA_VERSION = 1

export const intel: Resource = ({ store }) => {
  const learnings = store.collection<Learning>('intel')
  /** Holds one record from the moment the store may be used. */
  const policy = store.collection('intel_policy')
  const isInitialized = () => policy.all().length > 0

  const initialized =
    (answer: Answer): Answer =>
    (call) => {
      if (!isInitialized()) throw new ApiError('INTEL_NOT_INITIALIZED')
      return answer(call)
    }

  return {
    [`GET ${PATH}/status`]: () => ({
      initialized: isInitialized(),
      entries: learnings.all().length,
      schema_version: SCHEMA_VERSION,
    }),
    [`POST ${PATH}/initialize`]({ user }) {
      requirePermission(user, 'setting_edit_blueprints')
      if (!isInitialized()) policy.create({ schema_version: SCHEMA_VERSION })
    },
    [`POST ${PATH}/search`]: initialized((call) => {
      const { limit = 50, query = '', kinds, tags, blueprint_guids } = recordIn(call)
      const words = wordsOf(String(query))
      /** Is one of the values asked for? Without a list all are. */
      const isAsked = (asked: unknown, values: readonly string[]) =>
        !Array.isArray(asked) || values.some((value) => asked.includes(value))
      const found = learnings.all().filter((learning) => {
        const text = [learning.title, learning.body, ...learning.tags].join(' ').toLowerCase()
        return (
          isAsked(kinds, [learning.kind]) &&
          isAsked(tags, learning.tags) &&
          isAsked(blueprint_guids, learning.blueprint_guids) &&
          words.every((word) => text.includes(word))
        )
      })
      const newest = found.toSorted((a, b) => b.observed_at - a.observed_at)
      return { results: newest.slice(0, Number(limit)), total: found.length }
    }),
    [`DELETE ${PATH}/:guid`]: initialized(({ user, params }) => {
      requirePermission(user, 'setting_edit_blueprints')
      learnings.remove(params.guid!)
    }),
  }
}
