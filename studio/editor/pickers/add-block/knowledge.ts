import { Logger } from '#core/events/logger'
import { isObject, messageOf } from '#libs/values'
import type { Cluster } from '../../ground/cluster'
import type { PinEnd } from '../../model/records'
import type { Knowledge } from './ranking'

/** With fewer observations than this nothing can be said. */
const ENOUGH = 12

const log = new Logger('BlueprintFlowAnswer')

export function rankedKnowledge(answer: unknown): Knowledge | null {
  if (!isObject(answer) || !Array.isArray(answer.suggestions) || !(Number(answer.total) >= ENOUGH)) return null
  const known = answer.suggestions.filter((entry) => isObject(entry) && entry.type)
  return known.length ? new Map(known.map(({ type, share }) => [String(type), Number(share) || 0])) : null
}

/** Knows which blocks usually follow a pin. The cluster is asked once for each kind of pin. */
export function createKnowledge({ request }: Pick<Cluster, 'request'>) {
  const asked = new Map<string, Promise<Knowledge | null>>()

  function ask(query: Record<string, string>): Promise<Knowledge | null> {
    const answer = request('GET', 'blueprintactions/knowledge/next-blocks', { query: { ...query, limit: 25 } })
    return answer.then(rankedKnowledge, (error: unknown) => {
      log.debug('No block knowledge available:', messageOf(error))
      return null
    })
  }

  return async function loadKnowledge(end: PinEnd | null): Promise<Knowledge | null> {
    if (!end) return null
    const { action, pin, method } = end
    const query = { type: action.type, method, ...(pin.id ? { pin: String(pin.id) } : {}) }
    const key = Object.values(query).join(' ')
    const known = asked.get(key) ?? ask(query)
    asked.set(key, known)
    return known
  }
}
