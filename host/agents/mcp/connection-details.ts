/** Where a cluster's tools are reached; without a cluster, with a place for its name. */
export const endpointOf = (port: number, cluster = '<cluster host>'): string =>
  `http://127.0.0.1:${port}/mcp/${cluster}`

/** What the operator pastes into an agent's terminal or settings. Holds the token, so it goes to the clipboard alone. */
export function connectionDetails(cluster: string, port: number, token: string): string {
  const url = endpointOf(port, cluster)
  const server = `kelm-${cluster}`
  const command = `/mcp__${server.replaceAll('-', '_')}__`
  const Authorization = `Bearer ${token}`
  const entry = { mcpServers: { [server]: { type: 'http', url, headers: { Authorization } } } }

  return `# Connect a Claude session to ${cluster}

# 1. Claude Code (a terminal, or the one built into Claude Desktop).
#    --scope user makes it available in every project, not just the
#    directory you happen to be in.

claude mcp add --scope user --transport http ${server} \\
  ${url} \\
  --header "Authorization: ${Authorization}"

# 2. Claude Desktop itself, or any client with an mcpServers config
#    file. On macOS that file is
#    ~/Library/Application Support/Claude/claude_desktop_config.json
#    and on Windows %APPDATA%\\Claude\\claude_desktop_config.json.
#    Merge the JSON at the bottom into its "mcpServers" object, keeping
#    whatever is already there, and restart the app.

# Then, in that session:
#
#   ${command}kelm-tour     what this cluster is and what you can do
#   ${command}kelm-build    build or change a flow, end to end
#
# Those slash commands are the point. They are Kelm's own operating
# instructions (the same ones a kelm-core-ai checkout loads), and the
# tools assume you have them: they say when to stage, when to verify and
# when to publish, which no tool description can. Run prompts/list, or
# just type / and look for this server, to see the rest.
#
# The connection also carries Kelm's knowledge base as readable
# resources (kelm-knowledge://...), and search_docs / get_doc search it.
#
# The token below acts as your signed-in session on ${cluster}.
# Treat it like a password: one client, not shared, and regenerate it
# from External Agent Access if it ever leaks.

# The JSON for step 2:

${JSON.stringify(entry, null, 2)}`
}
