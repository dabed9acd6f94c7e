import { createCatalog } from '../catalog'
import { EFFORTS } from '#libs/assistant/engines'
import { fieldsOf, recordsIn } from '#libs/values'
import type { CatalogOptions, EngineCatalog, EngineModel } from '../contract'
import { fieldsIn } from '../records'
import { modelLabel } from './wire'

// Which models an account may use changes with every release and every plan, so Claude Code itself is asked.

const ANSWER_WITHIN_MS = 6000
/** Without tools, and without anything that it would keep. */
const ARGS = [
  '-p',
  '--input-format',
  'stream-json',
  '--output-format',
  'stream-json',
  '--verbose',
  '--restricted',
  '--tools',
  '',
  '--strict-mcp-config',
  '--no-session-persistence',
]
const QUESTION = JSON.stringify({
  type: 'control_request',
  request_id: 'models-1',
  request: { subtype: 'initialize' },
})

/** Names that every version takes. */
const ALIASES: EngineModel[] = [
  { value: 'sonnet', name: 'Sonnet', efforts: [...EFFORTS], more: false },
  { value: 'opus', name: 'Opus', efforts: [...EFFORTS], more: false },
  { value: 'haiku', name: 'Haiku', efforts: [], more: false },
]

/** The answer also names the account: of each model four values are taken, and nothing else. */
export function readModels(answer: unknown): EngineModel[] {
  const models: EngineModel[] = []
  for (const { value, resolvedModel, supportsEffort, supportedEffortLevels } of recordsIn(fieldsOf(answer).models)) {
    // "default" is one of the others.
    if (typeof value !== 'string' || !/^[a-z\d][a-z\d.[\]-]{0,59}$/i.test(value) || value === 'default') continue
    const name = modelLabel(typeof resolvedModel === 'string' ? resolvedModel : value)
    if (name === 'Claude' || models.some((model) => model.name === name)) continue
    const levels = supportsEffort === true && Array.isArray(supportedEffortLevels) ? supportedEffortLevels : []
    const family = (of: string): string => of.split(' ')[0]!
    models.push({
      value,
      name,
      efforts: EFFORTS.filter((effort) => levels.includes(effort)),
      more: models.some((model) => family(model.name) === family(name)),
    })
  }
  return models
}

export const createClaudeCatalog = (options: CatalogOptions): EngineCatalog =>
  createCatalog(options, {
    args: ARGS,
    withinMs: ANSWER_WITHIN_MS,
    standIns: ALIASES,
    ask(write, answer) {
      write(QUESTION)
      return (lines) => {
        const said = lines.map(fieldsIn).find(({ type }) => type === 'control_response')
        const response = fieldsOf(said?.response)
        if (said) answer(readModels(response.response ?? response))
      }
    },
  })
