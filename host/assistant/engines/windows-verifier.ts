import { readdirSync } from 'node:fs'
import { win32 } from 'node:path'
import { sha256, sha256OfFile } from '../../lib/sha256'
import type { EngineInstall } from './contract'
import type { Exec, LocatorOptions } from './locator'
import { isSignedBy, signatureCommand } from './windows-signature'

const ANSWER_WITHIN_MS = 30_000
/** What Windows loads into a program from beside it, and no signature of the program covers. */
const LOADED_BESIDE = /\.(?:dll|local|manifest)$/i

export interface VerifierOptions {
  install: Pick<EngineInstall, 'authenticode' | 'helpers' | 'helperHashes'>
  /** As the system names it; without it, nothing is trusted. */
  windowsDir: string | null
  exec: Exec
  /** The names in a folder; fails when it can't be read. */
  list?(folder: string): string[]
  digest?(file: string): Promise<string>
}

/**
 * Tells on Windows whether a program is its maker's own: it and all that it may start carry the maker's signature, and
 * nothing lies beside them that Windows would load into them.
 */
export function createWindowsVerifier(
  options: VerifierOptions,
): Required<Pick<LocatorOptions, 'verify' | 'identify' | 'precheck'>> {
  const { install, windowsDir, exec, list = (folder) => readdirSync(folder), digest = sha256OfFile } = options
  const { authenticode, helpers = (file) => [win32.dirname(file)], helperHashes = {} } = install

  /** The names in each of the program's folders; null when that can't be said. */
  function contentsAround(file: string): Map<string, string[]> | null {
    const contents = new Map<string, string[]>()
    for (const folder of helpers(file).toSorted()) {
      try {
        contents.set(folder, list(folder))
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code !== 'ENOENT') return null
      }
    }
    return contents.has(win32.dirname(file)) ? contents : null
  }

  const programsIn = (contents: Map<string, string[]>): string[] =>
    [...contents].flatMap(([folder, names]) =>
      names
        .filter((name) => /\.exe$/i.test(name))
        .toSorted()
        .map((name) => win32.join(folder, name)),
    )

  function cleanContents(file: string): Map<string, string[]> | null {
    const contents = windowsDir ? contentsAround(file) : null
    const isClean = contents && ![...contents.values()].flat().some((name) => LOADED_BESIDE.test(name))
    return isClean ? contents : null
  }

  async function isSigned(program: string): Promise<boolean> {
    const { file, args, env } = signatureCommand(windowsDir!, program)
    const { code, stdout } = await exec(file, args, { env, withinMs: ANSWER_WITHIN_MS })
    return code === 0 && isSignedBy(authenticode, stdout)
  }

  /** A helper that its maker ships unsigned: known by its place and its content. */
  async function isKnownHelper(program: string, file: string): Promise<boolean> {
    const places = Object.entries(helperHashes)
    const known = places.find(([place]) => isSame(win32.resolve(win32.dirname(file), place), program))?.[1]
    return known !== undefined && !isSame(program, file) && known.includes(await digest(program).catch(() => ''))
  }

  return {
    async verify(file) {
      const contents = cleanContents(file)
      if (!contents) return false
      const programs = programsIn(contents)
      if (!programs.some((program) => isSame(program, file))) programs.push(file)
      for (const program of programs) {
        if (!(await isSigned(program)) && !(await isKnownHelper(program, file))) return false
      }
      return true
    },

    precheck: async (file) => cleanContents(file) !== null,

    /** Of all programs and what they hold: on Windows, the times of a file can be set back. */
    async identify(file) {
      const contents = contentsAround(file)
      if (!contents) return null
      try {
        const lines: string[] = []
        for (const program of programsIn(contents)) lines.push(`${program.toLowerCase()}=${await digest(program)}`)
        return sha256(lines.join('\n'))
      } catch {
        return null
      }
    },
  }
}

const isSame = (a: string, b: string): boolean => a.toLowerCase() === b.toLowerCase()
