// The studio as it is, but for the operator's coding agents: in place of these it runs the stand-ins of
// packages/scripted-engines, which need neither an account nor a network. For `npm run dev` and tests, which can set a
// home folder with other programs.
import '#runtime/desktop/hide-arguments'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { startHost } from '../host/start'

const { platform, env, execPath } = process

/** A home folder in which the stand-ins lie where the studio looks for the makers' programs. */
function homeWithEngines(): string {
  const home = join(env.KELM_STUDIO_DATA!, 'home')
  const programs = join(home, '.local/bin')
  mkdirSync(programs, { recursive: true })
  for (const name of ['claude', 'codex']) {
    const standIn = join(import.meta.dirname, `scripted-${name}.js`)
    writeFileSync(join(programs, name), `#!/bin/sh\nexec '${execPath}' '${standIn}' "$@"\n`, { mode: 0o755 })
  }
  return home
}

await startHost({
  platform,
  env,
  home: env.KELM_STUDIO_HOME ?? homeWithEngines(),
  engines: {
    platforms: [platform],
    verify: async () => true,
    // The second demo cluster: there questions look as they do where people work.
    isLive: (cluster) => cluster === '127.0.0.1',
  },
})
