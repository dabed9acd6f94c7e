import { isObject } from '#libs/values'
import { lstatSync, realpathSync } from 'node:fs'
import { insideWindowsRoot, pathsFor, windowsForm, windowsPlaceForm } from './path-forms'
import type { Surface } from './types'

// Two tools write and read files where their arguments say. Here every path among these is held to the folders of
// whoever asks, and replaced by the real path that was judged, so that no link and no other spelling leads out.

/** The arguments that these tools may get, by exact name: the AI core also takes similar ones. */
const PINNED_ARGUMENTS = new Map([
  ['bp_pull', ['blueprintGuid', 'starter', 'dir', 'staging', 'macros']],
  [
    'bp_push',
    ['path', 'blueprintGuid', 'macros', 'cascade', 'expect_cluster', 'accept_strays', 'layout', 'replace_draft'],
  ],
])
/** The AI core puts what stands under this key in the place of all other arguments, after they were judged. */
const UNPARSED_KEY = '__unparsedToolInput'
const SOURCE_EXTENSION = '.blueprint'

export interface PinFiles {
  /** The path without links; fails when nothing is there. On Windows, names that are no links stay as they are. */
  realpath(path: string): string
  lstat(path: string): { isFile(): boolean; nlink: number }
}
const disk: PinFiles = { realpath: (path) => realpathSync(path), lstat: (path) => lstatSync(path) }

/** The deepest nesting of arguments, far more than any tool takes. Much deeper ones would end the agent process. */
const MAX_DEPTH = 100

/** Does without recursion, which very deep values would end as well. */
function isTooDeep(value: unknown): boolean {
  let level = [value]
  for (let depth = 0; level.length; depth++) {
    if (depth > MAX_DEPTH) return true
    level = level.flatMap((one) => (typeof one === 'object' && one !== null ? Object.values(one) : []))
  }
  return false
}

/** Why no tool may be called with these arguments, whoever asks; null: one may. */
export function argumentShapeRefusal(args: unknown): string | null {
  if (args === undefined || args === null) return null
  if (!isObject(args)) return 'Tool arguments have to be a JSON object.'
  if (Object.hasOwn(args, UNPARSED_KEY))
    return 'Send the arguments as plain JSON. A wrapped or unparsed argument object is not accepted.'
  return isTooDeep(args) ? `Tool arguments may be nested ${MAX_DEPTH} levels deep at most.` : null
}

/** Why a tool may not be called that takes only the known arguments: without a misspelt one it would do something else. */
export function unknownArgument(tool: string, args: object, known: readonly string[]): string | null {
  const stranger = Object.keys(args).find((key) => !known.includes(key))
  return stranger === undefined
    ? null
    : `${tool} does not take \`${stranger.slice(0, 200)}\`. It takes: ${known.join(', ')}.`
}

const factsOf = (path: string, files: PinFiles): ReturnType<PinFiles['lstat']> | null => {
  try {
    return files.lstat(path)
  } catch {
    return null
  }
}

/** The real path, even of a file to come. Null for a link that leads nowhere, since writing would follow it. */
function realPathOf(target: string, files: PinFiles, platform: NodeJS.Platform): string | null {
  const paths = pathsFor(platform)
  let path = target
  let missing = ''
  for (;;) {
    try {
      return paths.join(files.realpath(path), missing)
    } catch {
      const parent = paths.dirname(path)
      if (parent === path || factsOf(path, files)) return null
      missing = paths.join(paths.basename(path), missing)
      path = parent
    }
  }
}

/** The real path of a value that leads into one of the folders. A relative one starts in the first. */
export function resolveInside(
  value: unknown,
  roots: readonly string[],
  files = disk,
  platform = process.platform,
): string | null {
  if (typeof value !== 'string' || value === '' || value.includes('\0') || roots.length === 0) return null
  const real = (path: string): string | null => realPathOf(path, files, platform)

  if (platform === 'win32') {
    // A path from the root of "the current drive" means another place to another process.
    if (/^[\\/]/.test(value) && windowsForm(value) === null) return null
    const place = windowsPlaceForm(value, roots[0])
    const folders = roots.map((root) => real(windowsForm(root) ?? root))
    // First as it is written: to ask for a share signs in to whatever server it names.
    if (![...roots, ...folders].some((folder) => insideWindowsRoot(folder, place))) return null
    // Judged again: a junction can lead to a device.
    const target = windowsPlaceForm(place && real(place))
    return folders.some((folder) => insideWindowsRoot(folder, target)) ? target : null
  }

  const paths = pathsFor(platform)
  const place = paths.resolve(roots[0]!, value)
  const folders = roots.map(real)
  const holds = (folder: string | null, path: string | null): boolean =>
    folder !== null && path !== null && (path === folder || path.startsWith(folder + paths.sep))
  // First as it is written: nothing outside is even looked at.
  if (![...roots.map((root) => paths.resolve(root)), ...folders].some((folder) => holds(folder, place))) return null
  const target = real(place)
  return folders.some((folder) => holds(folder, target)) ? target : null
}

/** A file with a second name is changed under both, and that one may lie anywhere. */
export function isHardLinked(target: string, files = disk): boolean {
  const facts = factsOf(target, files)
  return facts !== null && facts.isFile() && facts.nlink > 1
}

type Pinned<T> = { ok: true; args: T } | { ok: false; error: string }

function pinFile(
  what: string,
  value: unknown,
  roots: readonly string[],
  files: PinFiles,
  platform: NodeJS.Platform,
): Pinned<string> {
  const path = resolveInside(value, roots, files, platform)
  if (path === null) return { ok: false, error: `${what} has to be inside the workspace for this cluster: ${roots[0]}` }
  if (!path.endsWith(SOURCE_EXTENSION)) return { ok: false, error: `${what} has to be a ${SOURCE_EXTENSION} file.` }
  if (!isHardLinked(path, files)) return { ok: true, args: path }
  const error = `${what} is a hard link to a file with another name. Pull the blueprint again instead of linking to it.`
  return { ok: false, error }
}

/** The real path of a blueprint's source file that may be written or read in these folders. */
export function sourceFileInside(
  value: unknown,
  roots: readonly string[],
  files = disk,
  platform = process.platform,
): string | null {
  const pinned = pinFile('', value, roots, files, platform)
  return pinned.ok ? pinned.args : null
}

/** The arguments as the tool may get them, or one sentence that says why it may not run. */
export function pinPaths(call: {
  name: string
  args: unknown
  surface: Surface
  roots: readonly string[]
  files?: PinFiles
  platform?: NodeJS.Platform
}): Pinned<unknown> {
  const { name, surface, roots, files = disk, platform = process.platform } = call
  const refuse = (error: string): Pinned<never> => ({ ok: false, error })

  const misshapen = argumentShapeRefusal(call.args)
  if (misshapen !== null) return refuse(misshapen)
  const known = PINNED_ARGUMENTS.get(name)
  if (!known) return { ok: true, args: call.args }
  if (surface === 'renderer') {
    return refuse(
      `${name} is not available from a studio page. It reads and writes files, and a page has no folder of its own.`,
    )
  }
  const isUsable = (root: unknown): boolean =>
    typeof root === 'string' &&
    (platform === 'win32' ? windowsForm(root) !== null : pathsFor(platform).isAbsolute(root))
  if (!Array.isArray(roots) || roots.length === 0 || !roots.every(isUsable)) {
    return refuse(`${name} needs a workspace folder and this session has none.`)
  }

  const args: Record<string, unknown> = { ...(call.args as object) }
  const unknown = unknownArgument(name, args, known)
  if (unknown !== null) return refuse(unknown)

  if (name === 'bp_pull') {
    const folder = args.dir === undefined ? roots[0]! : resolveInside(args.dir, roots, files, platform)
    if (folder === null) {
      return refuse(`The folder for bp_pull has to be inside the workspace for this cluster: ${roots[0]}`)
    }
    args.dir = folder
  }
  const named = { path: 'The file for bp_push', macros: 'The macros file' }
  for (const key of ['path', 'macros'] as const) {
    if (key === 'path' ? name !== 'bp_push' : args.macros === undefined) continue
    const file = pinFile(named[key], args[key], roots, files, platform)
    if (!file.ok) return file
    args[key] = file.args
  }
  return { ok: true, args }
}
