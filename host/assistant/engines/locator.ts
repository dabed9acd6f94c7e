import { readdirSync, realpathSync, statSync } from 'node:fs'
import type { EngineInstall, Environment } from './contract'
import { compareVersions, parseVersion, versionVerdict } from './versions'

// Finds an engine's program, and tells whether the studio may run it. What merely lies at a known place is never run: its
// signature has to name the engine's own maker.

const SIGN_IN_HOLDS_MS = 60_000

/** Runs a program to its end. Never fails: `code` is another than 0 then. */
export type Exec = (
  file: string,
  args: readonly string[],
  options: { env: Environment; withinMs?: number },
) => Promise<{ code: number; stdout: string; stderr: string }>

/** `path`: the real one, whose signature was checked. */
export type LocatedEngine =
  | { state: 'not-installed'; unsupported?: true }
  | { state: 'untrusted'; path: string }
  | { state: 'found'; path: string; version: string; checked: true }
  | { state: 'found'; path: string; version: string | null; checked: false; reason: 'old' | 'refused' }

/** Which versions may run: a list can only forbid more than the studio itself does. */
export interface VersionPolicy {
  min: string
  refused: readonly string[]
}

export interface LocatorOptions {
  install: EngineInstall
  home: string
  /** What its program is run with to tell its version and whether it is signed in. */
  env: Environment
  exec: Exec
  policy?(): VersionPolicy | null
  platforms?: readonly NodeJS.Platform[]
  platform?: NodeJS.Platform
  /** Whether the file is the maker's own; without it, what macOS says. */
  verify?(file: string): Promise<boolean>
  /** Changes whenever the file does; null: unknown. */
  identify?(file: string): Promise<string | null>
  /** Asked at every look, also about a file that is trusted already. */
  precheck?(file: string): Promise<boolean>
}

export function createLocator(options: LocatorOptions) {
  const { install, home, env, exec, policy = () => null, platform = process.platform } = options
  const {
    platforms = install.platforms,
    precheck = async () => true,
    identify = async (file) => identityOf(file),
  } = options
  const { verify = (file) => isSignedByMaker(file, exec, install) } = options
  const trusted = new Map<string, { identity: string; version: string }>()
  const signedInAt = new Map<string, number>()

  /** Null: a trusted program that didn't tell; undefined: one that isn't trusted. */
  async function trustedVersion(file: string): Promise<string | null | undefined> {
    const isClean = await precheck(file)
    const identity = isClean ? await identify(file) : null
    const known = trusted.get(file)
    if (identity !== null && known?.identity === identity) return known.version
    trusted.delete(file)
    signedInAt.delete(file)
    if (!isClean || !(await verify(file))) return undefined
    const { code, stdout } = await exec(file, ['--version'], { env })
    const version = code === 0 ? parseVersion(stdout) : null
    // A program that was replaced meanwhile is checked again at the next look.
    if (identity !== null && version !== null && (await identify(file)) === identity) {
      trusted.set(file, { identity, version })
    }
    return version
  }

  return {
    async locate(): Promise<LocatedEngine> {
      if (!platforms.includes(platform)) return { state: 'not-installed', unsupported: true }
      let untrusted: LocatedEngine | undefined
      // An old program at one place doesn't hide a current one at another.
      let unfit: LocatedEngine | undefined
      for (const candidate of install.candidates(home, { list, platform, env })) {
        const path = programAt(candidate, install, platform)
        if (path === null) continue
        const version = await trustedVersion(path)
        if (version === undefined) {
          untrusted ??= { state: 'untrusted', path }
          continue
        }
        const verdict = versionVerdict(version, floorOf(install, policy()))
        if (verdict === 'ok') return { state: 'found', path, version: version!, checked: true }
        const reason = verdict === 'refused' ? 'refused' : 'old'
        unfit ??= { state: 'found', path, version, checked: false, reason }
      }
      return unfit ?? untrusted ?? { state: 'not-installed' }
    },

    /** Asks the program, but for a minute after it said yes. */
    async signedIn(file: string): Promise<boolean> {
      if (Date.now() - (signedInAt.get(file) ?? -Infinity) < SIGN_IN_HOLDS_MS) return true
      signedInAt.delete(file)
      const isSignedIn = install.signedIn(await exec(file, install.statusArgs, { env }))
      if (isSignedIn) signedInAt.set(file, Date.now())
      return isSignedIn
    },
    forgetSignIn: () => signedInAt.clear(),
  }
}

const list = (folder: string): string[] | null => {
  try {
    return readdirSync(folder)
  } catch {
    return null
  }
}

const realPathOf = (path: string): string | null => {
  try {
    return realpathSync(path)
  } catch {
    return null
  }
}

/** The real file, or the one that it launches. */
function programAt(candidate: string, install: EngineInstall, platform: NodeJS.Platform): string | null {
  const real = realPathOf(candidate)
  if (real === null) return null
  const exists = (path: string): boolean => realPathOf(path) !== null
  const native = install.native?.(real, { exists, arch: process.arch, platform })
  return native ? realPathOf(native) : real
}

/** The time of the last change can't be set back, unlike that of the last write. */
function identityOf(file: string): string | null {
  const facts = statSync(file, { throwIfNoEntry: false })
  return facts ? [facts.ino, facts.size, facts.mtimeMs, facts.ctimeMs].join(':') : null
}

function floorOf({ versions }: EngineInstall, policy: VersionPolicy | null): VersionPolicy {
  const { min, refused } = policy ?? { min: versions.min, refused: [] }
  return { min: compareVersions(min, versions.min) > 0 ? min : versions.min, refused }
}

const CODESIGN = '/usr/bin/codesign'

async function isSignedByMaker(file: string, exec: Exec, { teamId, identifier }: EngineInstall): Promise<boolean> {
  const { code } = await exec(CODESIGN, ['--verify', '--strict', file], { env: {} })
  if (code !== 0) return false
  const { stdout, stderr } = await exec(CODESIGN, ['-dv', '--verbose=2', file], { env: {} })
  const said = (name: string): string | undefined =>
    new RegExp(`^${name}=(.*)$`, 'm').exec(`${stderr}\n${stdout}`)?.[1]!.trim()
  return said('TeamIdentifier') === teamId && said('Identifier') === identifier
}
