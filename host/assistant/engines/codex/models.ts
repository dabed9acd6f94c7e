import { EFFORTS } from '#libs/assistant/engines'
import { fieldsOf, recordsIn } from '#libs/values'
import { createCatalog } from '../catalog'
import type { CatalogOptions, EngineCatalog, EngineModel } from '../contract'
import { createRpc } from './rpc'
import type { Rpc } from './rpc'
import { serversConfigured, strangersIn } from './start-check'
import { GREETING, isModelId, modelLabel, probeArgs } from './wire'

const ANSWER_WITHIN_MS = 8000

/** In Codex's own order. Its highest effort isn't offered: it hands work to other agents. */
export function readModels(answer: unknown): EngineModel[] {
  const models = new Map<string, EngineModel>()
  for (const entry of recordsIn(fieldsOf(answer).data)) {
    const { id, hidden, supportedReasoningEfforts, defaultReasoningEffort } = entry
    if (!isModelId(id) || hidden === true || models.has(id)) continue
    const levels = recordsIn(supportedReasoningEfforts).map(({ reasoningEffort }) => reasoningEffort)
    const efforts = EFFORTS.filter((effort) => levels.includes(effort))
    const recommended = efforts.find((effort) => effort === defaultReasoningEffort) ?? null
    models.set(id, { value: id, name: modelLabel(id), efforts, recommended, more: false })
  }
  return [...models.values()]
}

/** `onServers` hears which tool servers of the operator's own the program has on. */
export function createCodexCatalog(options: CatalogOptions, onServers: (names: string[]) => void): EngineCatalog {
  async function learn(rpc: Rpc): Promise<EngineModel[]> {
    await rpc.request('initialize', GREETING)
    rpc.notify('initialized')
    onServers(strangersIn(await serversConfigured(rpc)))
    return readModels(await rpc.request('model/list'))
  }
  return createCatalog(options, {
    args: probeArgs(),
    withinMs: ANSWER_WITHIN_MS,
    standIns: [],
    ask(write, answer) {
      const onRequest = (): never => {
        throw new Error('nothing is answered here')
      }
      const rpc = createRpc({ write, onNotification() {}, onRequest })
      learn(rpc).then(answer, () => answer([]))
      return rpc.hear
    },
  })
}
