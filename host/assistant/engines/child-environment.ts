import { windowsEnv } from '../../agents/process/windows-environment'
import type { Environment } from './contract'

/** Holds what opens the studio's tools to one conversation. It stands in no file and no argument. */
export const TOKEN_ENV = 'KELM_CHAT_TOKEN'

const FROM_PARENT = ['HOME', 'USER', 'TMPDIR', 'LANG']
const SYSTEM_PATH = '/usr/bin:/bin:/usr/sbin:/sbin'

/**
 * All that an engine's program gets to see, made from what the studio tells of the operator. An inherited variable could
 * have it ask another model service, or load other code. Fails on Windows while the Windows folder isn't known.
 */
export function childEnv(parentEnv: Environment, token: string, platform = process.platform): Record<string, string> {
  if (platform === 'win32') return { ...windowsEnv(parentEnv), [TOKEN_ENV]: token }
  const own = FROM_PARENT.flatMap((name) => (parentEnv[name] ? [[name, parentEnv[name]]] : []))
  return { ...Object.fromEntries(own), PATH: SYSTEM_PATH, [TOKEN_ENV]: token }
}
