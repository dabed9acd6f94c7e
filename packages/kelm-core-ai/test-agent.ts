// Lets tests call tools as an agent does.
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll } from 'vitest'
import { buildTools, callTool, createKelmClient, type Tool } from '.'

// oxlint-disable-next-line typescript/no-explicit-any
type Answer = Record<string, any>

const folders = new Set<string>()
afterAll(() => folders.forEach((folder) => rmSync(folder, { recursive: true, force: true })))

/** A set of tools with folders of its own; a second one in the same folder is the next start of the same agent. */
export function openAgent(url: string, token: string, folder = mkdtempSync(join(tmpdir(), 'kelm-agent-'))) {
  folders.add(folder)
  const env = { KELM_CACHE_DIR: join(folder, 'cache'), KELM_STATE_DIR: join(folder, 'state') }
  const client = createKelmClient({ baseUrl: url, token })
  const withTools = (tools: Tool[]) => {
    async function call(name: string, args: object = {}, signal?: AbortSignal): Promise<Answer> {
      const { content, isError } = await callTool(tools, name, args, signal)
      const answer = JSON.parse((content[0] as { text: string }).text) as Answer
      if ((isError === true) !== (answer.ok === false)) throw new Error('isError and ok tell different things')
      return answer
    }
    const pull = (blueprintGuid: string, more: object = {}) =>
      call('bp_pull', { blueprintGuid, dir: join(folder, 'work'), ...more })
    return {
      folder,
      tools,
      call,
      pull,
      /** Pulls a blueprint, edits its text and pushes it. */
      async edit(blueprint: string, how: (source: string) => string, more: object = {}): Promise<Answer> {
        const { path } = await pull(blueprint)
        writeFileSync(path, how(readFileSync(path, 'utf8')))
        return { path, ...(await call('bp_push', { path, ...more })) }
      },
    }
  }
  return {
    ...withTools(buildTools(client, {}, env)),
    /** Another conversation in the same process. */
    conversation(key: string) {
      const own = join(folder, 'state/conversations', key)
      const options = { statePath: join(own, 'session-state.json'), undoDir: join(own, 'undo') }
      return withTools(buildTools(client, options, env))
    },
  }
}

export type Agent = ReturnType<typeof openAgent>
