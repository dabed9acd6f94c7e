import { join } from 'node:path'
import { replaceFile } from '../../../lib/replace-file'
import { createCleaner } from '../../gate/tool-detail'
import { childEnv } from '../child-environment'
import type { EngineEvent, EngineSession, SessionOptions } from '../contract'
import { namesOf } from '../folder-names'
import { startProgram } from '../program'
import type { Program } from '../program'
import { createClaudeStream, isNotice } from './stream'
import type { ClaudeNotice } from './stream'
import { mcpConfig, modelLabel, spawnArgs, startRefusal } from './wire'

/** One conversation with Claude Code, which is believed only once it has reported the start that was asked for. */
export function createClaudeSession(options: SessionOptions): EngineSession {
  const { spawn, binary, dir, workspace, pluginDir, effort, parentEnv, on } = options
  const { platform } = process
  const roots = namesOf(workspace)
  const stream = createClaudeStream({ clean: createCleaner({ workspace, home: parentEnv.HOME }), roots, platform })
  let program: Program | null = null
  let isRefused = false
  let isKilled = false

  function write(line: string): boolean {
    if (program) return program.write(line)
    on.error(new Error('The engine has not been started.'))
    return false
  }

  /** Acts on what only the session hears. Answers why the program has to be ended, or null. */
  function heed(notice: ClaudeNotice): string | null {
    switch (notice.type) {
      case 'init': {
        const refusal = startRefusal(notice.report, { pluginDir, workspaces: roots, platform })
        if (refusal === null) on.verified({ model: modelLabel(notice.report.model), effort })
        return refusal
      }
      case 'not-let-in':
        write(stream.interrupt())
        return null
      case 'reached-outside':
        return `a file tool (${notice.tool}) was let outside the conversation's folder`
    }
  }

  function hear(lines: string[]): void {
    // Nothing counts that it says after a refusal.
    if (isRefused) return
    const events: EngineEvent[] = []
    let refusal: string | null = null
    for (const event of lines.flatMap((line) => stream.read(line))) {
      if (!isNotice(event)) events.push(event)
      else if ((refusal = heed(event)) !== null) break
    }
    if (events.length > 0) on.events(events)
    if (refusal === null) return
    isRefused = true
    on.refused(refusal)
  }

  return {
    start() {
      // Beside the folder that the program can read.
      const mcpConfigPath = join(dir, 'tools.json')
      replaceFile(mcpConfigPath, JSON.stringify(mcpConfig(options.routeUrl)), 0o600)
      program = startProgram(
        spawn,
        binary,
        spawnArgs({ ...options, mcpConfigPath }),
        { cwd: workspace, env: childEnv(parentEnv, options.token) },
        { lines: hear, stderr: on.stderr, error: on.error, exit: on.exit },
      )
    },
    send: (text, context) => write(stream.turn(text, context)),
    interrupt: () => write(stream.interrupt()),
    kill() {
      if (program) program.end()
      else if (!isKilled) setImmediate(on.exit, null)
      isKilled = true
    },
  }
}
