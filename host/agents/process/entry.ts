import { buildTools, callTool, createKelmClient } from '../../../packages/kelm-core-ai'
import { filterTools } from '../tools/tool-policy'
import { createAnswers } from './answers'
import { createToolSets } from './conversation'
import { createErrands } from './errands'

// The agent process: one cluster's tools, for the host alone. It listens nowhere else and reads no token from disk.

const { KELM_BASE_URL: baseUrl, KELM_TOKEN: token, KELM_STATE_DIR: stateDir = '' } = process.env

// This process holds a token, so it may not outlive a host that was killed.
process.on('disconnect', () => process.exit())
// Ctrl+C in a terminal reaches every process in it. The host decides what ends, and a publish may be under way.
process.on('SIGINT', () => {})

const post = (message: object): void => void process.send!(message)
const errands = createErrands(post)
globalThis.fetch = errands.fetch

let client: ReturnType<typeof createKelmClient> | undefined
const toolSets = createToolSets({
  stateDir,
  build(options) {
    client ??= createKelmClient({ baseUrl: baseUrl!, token: token! })
    return filterTools(buildTools(client, options))
  },
})

const answers = createAnswers({ toolSets, callTool, post })
process.on('message', (message) => void (errands.hear(message) || answers(message)))
post(baseUrl && token ? { kind: 'ready' } : { kind: 'fatal', error: 'agent started without cluster credentials' })
