import { TOKEN_ENV } from '../child-environment'
import { isEffort } from '../contract'
import type { ModelChoice, TurnContext } from '../contract'
import { composeLeadIn } from '../lead-in'

// What Codex is started with and asked for. The operator's own configuration lies beside their sign-in, so it can't be
// kept away: all that it may turn on is turned off again by name.

/** The studio's tools, as Codex calls their server. */
export const SERVER = 'studio'

/**
 * Nearly every tool of Codex, and every way in which it loads something of the operator's, is a feature. These are those
 * of 0.155.1, the oldest version that may run; what newer ones add shows at their start.
 */
export const SWITCHED_OFF: ReadonlySet<string> = new Set(
  `api_key_model_discovery apply_patch_preserve_line_endings apply_patch_streaming_events apps artifact auth_elicitation
  background_paginated_rollout_migration bedrock_setup_wizard browser_use browser_use_external
  browser_use_full_cdp_access chronicle code_mode code_mode_interrupt code_mode_only code_mode_prewarm
  codex_apps_mcp_2026_07_28 computer_use concurrent_reasoning_summaries context_management current_time_reminder
  cwd_relative_turn_diffs default_mode_request_user_input deferred_executor deferred_tool_world_state enable_mcp_apps
  exec_permission_approvals executed_tool_call_metadata executor_capability_discovery external_agent_memory_import
  fast_mode goals guardian_approval guardian_enhanced_node_repl_transcripts guardian_ext
  guardian_node_repl_transcript_images guardian_reuse_parent_compaction guardianv2 hooks image_generation
  image_resize_notice in_app_browser in_app_chat in_app_dictation in_app_local_automation in_app_updates
  local_thread_store_compression mcp_2026_07_28 mcp_oauth_refresh_coordination memories mentions_v2 multi_agent
  multi_agent_v2 network_proxy non_prefixed_mcp_tool_names omit_app_server_notification_media personality plugin_sharing
  plugins powershell_shell_version prevent_idle_sleep psp realtime_conversation reasoning_effort_override
  recommended_plugins remote_plugin request_permissions_tool respect_system_proxy retain_client_developer_messages
  rollout_budget runtime_metrics secret_auth_storage shell_snapshot shell_snapshot_v2 shell_tool shell_zsh_fork
  skill_mcp_dependency_install skill_search skip_host_skill_discovery sleep_tool standalone_web_search
  step_model_switching terminal_visualization_instructions token_budget tool_suggest transcript_v2 unified_exec
  unified_exec_tty unified_image_budget use_agent_identity use_legacy_landlock view_image web_search_cached
  web_search_request windows_sandbox_service workspace_dependencies worktrees write_stdin_approval`.split(/\s+/),
)

const SETTINGS = [
  'web_search="disabled"',
  // A program of the operator's, for their own use of Codex.
  'notify=[]',
  'sandbox_workspace_write.network_access=false',
  'sandbox_workspace_write.exclude_tmpdir_env_var=true',
  'sandbox_workspace_write.exclude_slash_tmp=true',
  // Newer models get subagents whatever the features say, and these work on after a stop.
  'agents.enabled=false',
  // The operator's own instructions and skills, as far as a setting keeps them out.
  'project_doc_max_bytes=0',
  'skills.include_instructions=false',
]

/** By names that Codex itself has reported. */
export interface OperatorsOwn {
  servers: Iterable<string>
  features: Iterable<string>
}

/** Why a process can't be kept from these: Codex finds no name with a dot or a quote in its arguments. */
export function switchOffProblem({ servers, features }: OperatorsOwn): string | null {
  const server = [...servers].find((name) => !/^[\w-]+$/.test(name))
  if (server !== undefined) return `a tool server named ${JSON.stringify(server)} cannot be switched off`
  const feature = [...features].find((name) => !/^[a-z0-9_]+$/.test(name))
  return feature === undefined ? null : `a feature named ${JSON.stringify(feature)} cannot be switched off`
}

const settingArgs = (settings: readonly string[]): string[] => settings.flatMap((setting) => ['-c', setting])

/** For a process that is only asked about itself. */
export const probeArgs = (features: Iterable<string> = []): string[] => [
  'app-server',
  ...[...new Set([...SWITCHED_OFF, ...features])].flatMap((name) => ['--disable', name]),
  ...settingArgs(SETTINGS),
]

/** For a conversation. Fails for a name that can't be switched off. */
export function spawnArgs(routeUrl: string, { servers, features }: OperatorsOwn): string[] {
  const others = [...servers].filter((name) => name !== SERVER)
  const problem = switchOffProblem({ servers: others, features })
  if (problem !== null) throw new Error(problem)
  return [
    ...probeArgs(features),
    ...settingArgs([
      ...others.map((name) => `mcp_servers.${name}.enabled=false`),
      `mcp_servers.${SERVER}.url=${JSON.stringify(routeUrl)}`,
      // Names the variable that holds the token: Codex reads it there.
      `mcp_servers.${SERVER}.bearer_token_env_var=${JSON.stringify(TOKEN_ENV)}`,
    ]),
  ]
}

export const GREETING = { clientInfo: { name: 'kelm-studio', title: 'Kelm Studio', version: '1' } }

/** Every change of a file is asked about, and nothing is kept on the disk. */
export const threadParams = (workspace: string, preamble: string): object => ({
  cwd: workspace,
  sandbox: 'workspace-write',
  approvalPolicy: 'untrusted',
  approvalsReviewer: 'user',
  ephemeral: true,
  developerInstructions: preamble,
})

export const isModelId = (id: unknown): id is string => typeof id === 'string' && /^[a-z\d][a-z\d.-]{0,59}$/i.test(id)

/** "gpt-6-astra" is "GPT-6-Astra". */
export const modelLabel = (id: unknown): string =>
  isModelId(id)
    ? id
        .split('-')
        .map((part) => (/^gpt$/i.test(part) ? 'GPT' : part.charAt(0).toUpperCase() + part.slice(1)))
        .join('-')
    : 'ChatGPT'

export function turnParams(threadId: string, text: string, context?: TurnContext, choice?: ModelChoice | null): object {
  const leadIn = composeLeadIn(text, context)
  const images = leadIn.images.map(({ mediaType, data }) => ({
    type: 'image',
    url: `data:${mediaType};base64,${data}`,
  }))
  return {
    threadId,
    input: [...images, { type: 'text', text: leadIn.text }],
    ...(isModelId(choice?.model) && { model: choice.model }),
    ...(isEffort(choice?.effort) && { effort: choice.effort }),
  }
}
