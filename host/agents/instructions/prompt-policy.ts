/** Commands for a checkout of the AI core, which the studio is not, each with what to tell the operator instead. */
const REFUSED_PROMPTS: ReadonlyMap<string, string> = new Map([
  [
    'kelm-setup',
    'Setup installs and checks a working copy of the AI core. Kelm Studio has none, and what setup stands for is already done: the cluster is signed in through the studio and shared under External Agent Access.',
  ],
  [
    'kelm-login',
    'There is nothing to log into here. Kelm Studio keeps the session in its own encrypted vault and works with it for you; a login from this side would only leave a second copy of the token on disk. If a tool reports no session, the operator signs in to the cluster in the studio.',
  ],
  [
    'kelm-update',
    'Updating would pull and reinstall a working copy of the AI core. Here it is a part of Kelm Studio and has its version: to update it, update Kelm Studio.',
  ],
  [
    'kelm-preview',
    'The flow preview is not available here. Stage the draft and it appears on the canvas in Kelm Studio; to look at it yourself, call `studio_render_blueprint`.',
  ],
])

export const isRefused = (name: unknown): boolean => REFUSED_PROMPTS.has(name as string)
export const refusalFor = (name: unknown): string | null => REFUSED_PROMPTS.get(name as string) ?? null

/** The text before every instruction: they were written for an agent that works inside a checkout of the AI core. */
export const studioPreamble = (
  cluster: string,
): string => `Context for this session, which overrides anything below that assumes otherwise:

- You are talking to Kelm Studio, not to a working copy of the AI core package. There is no package installer, no scripts folder and no repository to install or update. Ignore any instruction to run one, and use the MCP tools instead.
- The cluster is ${cluster} and it is fixed by the endpoint you connected to. There is no cluster to choose and no \`use_cluster\` to call here.
- Credentials are already held by Kelm Studio and are never yours to see, ask for, or write down. If a call reports no session for this cluster, the fix is in the app: sign in, then share the cluster under External Agent Access. Say that rather than trying to authenticate.
- Where an instruction says to load a skill such as \`kelm-flow-authoring\`, run it as a skill only if your session lists one of that name, as it does in the cluster's agent workspace. Otherwise there are no SKILLS in this session, and trying fails with "Unknown skill". This server serves each as a PROMPT of the same name: fetch it with prompts/get or, in Claude Code, type / and pick it from this server.
- There is no active cluster either. \`current_cluster\`, \`list_clusters\` and \`use_cluster\` are refused, because they read the AI core package's own cluster store, which this application never creates. The cluster is the one named above.
- For conceptual grounding, use \`search_docs\` and \`get_doc\`, or read the \`kelm-knowledge://\` resources this server exposes.
`
