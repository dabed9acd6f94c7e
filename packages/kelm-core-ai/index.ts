// What an agent can do on a Kelm cluster, as tools for a model. The agent process of the studio runs them:
//
//   const client = createKelmClient({ baseUrl: 'http://localhost:8000', token })
//   const tools = buildTools(client)
//   const { content, isError } = await callTool(tools, 'search_flows', { query: 'invoice mail' }, signal)
//
// `KELM_CACHE_DIR` names the folder of the cluster's cached blueprints, `KELM_STATE_DIR` the one for what the tools
// remember.

export { createKelmClient, type KelmClient } from './cluster/client'
export { buildTools, type ToolSetOptions } from './tool-set'
export { callTool, type Tool, type ToolDefinition, type ToolResult } from './tool'
