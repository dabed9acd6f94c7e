import { spawn } from 'node:child_process'
import { mkdirSync } from 'node:fs'
import { constants } from 'node:os'
import { runErrands } from './errands'
import type { AgentProcess, AgentStart } from './types'

/**
 * Starts the agent process. It gets none of what Node would hand on from this one: neither flags, such as a debug port,
 * nor streams or folder. It ends by itself when the port to it closes.
 */
export function startAgentProcess(options: AgentStart): AgentProcess {
  const { name, entryPath, env, folder, origin, fetch, onMessage, onExit } = options
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  const child = spawn(process.execPath, [entryPath], {
    argv0: name,
    env,
    cwd: folder,
    stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
    serialization: 'advanced',
    windowsHide: true,
  })
  const errands = runErrands({ origin, fetch, post: (answer) => child.connected && child.send(answer, () => {}) })
  child.on('message', (message) => errands.hear(message) || onMessage(message))
  child.on('exit', errands.end)
  child.on('exit', (code, signal) => onExit(code ?? 128 + constants.signals[signal!]))
  // A process that could not be started tells of an error, but of no exit.
  child.on('error', () => {
    if (child.pid === undefined) onExit(1)
  })

  return {
    post(message) {
      if (!child.connected) throw new Error('the agent is not running')
      // A later failure means that the process ends, and its exit says so.
      child.send(message, () => {})
    },
    kill: () => void child.kill(),
  }
}
