/** The address of a cluster's tools. Without a cluster, a placeholder stands for its name. */
export const endpointOf = (port: number, cluster = '<cluster host>'): string =>
  `http://127.0.0.1:${port}/mcp/${cluster}`

/** The text to paste into an agent's terminal or settings. It holds the token: for the clipboard only. */
export function connectionDetails(cluster: string, port: number, token: string, platform = process.platform): string {
  const url = endpointOf(port, cluster)
  // Claude Code takes no dots in the name of a server, and puts the name before each command as it stands.
  const server = `kelm-${cluster.replaceAll('.', '_')}`
  const command = `/mcp__${server}__`
  const Authorization = `Bearer ${token}`
  // The shells of Windows take a command on one line only.
  const wrap = platform === 'win32' ? ' ' : ' \\\n  '
  const entry = { mcpServers: { [server]: { type: 'http', url, headers: { Authorization } } } }

  return `# Connect a Claude session to ${cluster}

# 1. Claude Code (a terminal, or the one built into Claude Desktop).
#    --scope user makes it available in every project, not just the
#    directory you happen to be in.

claude mcp add --scope user --transport http ${server}${wrap}${url}${wrap}--header "Authorization: ${Authorization}"

# 2. Any other client with an mcpServers config file, such as an editor.
#    Merge the JSON at the bottom into its "mcpServers" object, keeping
#    whatever is already there, and restart it. Claude Desktop's own file
#    takes no servers with an address: use the Claude Code built into it.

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
