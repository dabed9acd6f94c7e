// Blueprints as text files: their names, what lies beside them, and which part of a blueprint they hold.

import { basename, join } from 'node:path'
import { GUID } from '#libs/blueprint-guid'
import { isSecret, MASK } from '#libs/secrets'
import { fieldsOf, guidOf, present, wiresOf, type Row } from './cluster/blocks'
import { readPlainFile } from './files'
import { Refusal } from './refusals'

/** What the cluster gave with a text, which it needs again to take the text back. */
export interface Exported {
  source: string
  /** By the name in the text: the block's guid, and a digest of its lines. */
  lock: Record<string, [guid: string, digest: string]>
  update_hashes: Record<string, string>
  source_view: string
  warnings?: string[]
}

/** The lock file that stands beside each text file, as JSON. */
export interface LockFile extends Omit<Exported, 'source' | 'warnings'> {
  blueprint: string
  /** The file holds only the blocks that hang together with this one. */
  starter?: string
}

const ENDING = '.blueprint'

/** The path for a blueprint's file. Letters, digits and "-" alone lead out of no folder, and name no device. */
export function filePath(dir: string, { guid, title }: { guid: string; title: string }): string {
  const words = title.normalize('NFC').match(/[\p{L}\p{N}]+/gu) ?? []
  const name = words.join('-').slice(0, 60).replace(/-+$/, '')
  return join(dir, `${[name, guid.slice(0, 8)].filter(Boolean).join('-')}${ENDING}`)
}

export async function readLock(path: string): Promise<LockFile> {
  const text = await readPlainFile(`${path}.lock`)
  try {
    const lock = JSON.parse(text ?? '') as LockFile
    // The guid becomes part of an address, and anybody may have written the file.
    if (GUID.test(lock.blueprint) && lock.lock && lock.update_hashes) return lock
  } catch {
    // A damaged lock is as good as a missing one.
  }
  throw new Refusal(
    `Beside ${basename(path)} there is no usable lock file. Pull the blueprint with \`bp_pull\`, then edit that file.`,
  )
}

/** The text without the blocks that have nothing to do with this one. Those stay as they are when it is pushed. */
export function partOf(all: Exported, rows: readonly Row[], starter: string): Exported {
  const wires = wiresOf(rows)
  const kept = new Set([starter])
  for (const guid of kept) {
    for (const { from, to } of wires) {
      if (from === guid) kept.add(to)
      if (to === guid) kept.add(from)
    }
  }
  const guidOfName = (name: string | undefined) =>
    Object.hasOwn(all.lock, name ?? '') ? all.lock[name!]![0] : undefined
  const isOut = (name: string | undefined) => guidOfName(name) !== undefined && !kept.has(guidOfName(name)!)
  const lines = all.source.split('\n').filter((line) => {
    const [, block] = /^(\w+) = /.exec(line) ?? []
    const [, from, to] = /^(?:(\w+)\..*|.*) -> (\w+)\.[^>]*$/.exec(line) ?? []
    return !isOut(block) && !isOut(from) && !isOut(to)
  })
  const own = Object.entries(all.lock).filter(([, [guid]]) => kept.has(guid))
  return { ...all, source: lines.join('\n').replace(/\n{3,}/g, '\n\n'), lock: Object.fromEntries(own) }
}

/** The places that the text gives its blocks. */
export function placesIn(source: string): { name: string; position: [top: number, left: number] }[] {
  const places = source.matchAll(/^(\w+) = .*\/\/ @xy (-?\d+) (-?\d+)\s*$/gm)
  return [...places].map(([, name, left, top]) => ({ name: name!, position: [Number(top), Number(left)] }))
}

const TEXT = String.raw`"(?:[^"\\\n]|\\.)*"`
/** A setting with its text. Texts without a name are passed over. */
const SETTING = new RegExp(String.raw`(\w+): (${TEXT})|${TEXT}`, 'g')
const HIDDEN = JSON.stringify(MASK)

const replaceSecrets = (source: string, by: (block: string, setting: string, text: string) => string): string =>
  source.replace(/^(\w+) = .*$/gm, (line, block: string) =>
    line.replace(SETTING, (whole, setting = '', text = '') =>
      isSecret(setting) ? `${setting}: ${by(block, setting, text)}` : whole,
    ),
  )

/** Agents read the file, so it holds no secret of a block. */
export const hideSecrets = (source: string): string => replaceSecrets(source, () => HIDDEN)

/** The same text with the secrets that its blocks have on the cluster. */
export function restoreSecrets(source: string, { lock }: Pick<LockFile, 'lock'>, rows: readonly Row[]): string {
  const blocks = new Map(rows.map((row) => [guidOf(row), fieldsOf(row)]))
  return replaceSecrets(source, (block, setting, text) =>
    text === HIDDEN ? JSON.stringify(blocks.get(lock[block]?.[0] ?? '')?.[setting] ?? '') : text,
  )
}

/** Matches the uses of macros. Strings, quoted names and comments are passed over. */
const USES = new RegExp(String.raw`${TEXT}|` + '`[^`\n]*`' + String.raw`|\/\/[^\n]*|\$([A-Za-z_]\w*)`, 'g')

/** Names for texts that many blueprints share: a file of lines like `$sender = "mail@example.com"`. */
export function macrosIn(text: string) {
  const macros = new Map(
    [...text.matchAll(new RegExp(String.raw`^\s*\$([A-Za-z_]\w*)\s*=\s*(${TEXT})\s*$`, 'gm'))].map(
      ([, name, value]) => [name!, value!] as const,
    ),
  )
  const names = new Map([...macros].map(([name, value]) => [value, `$${name}`]))
  return {
    written: (source: string): string =>
      source.replace(USES, (whole, name?: string) => {
        if (!name) return whole
        const value = macros.get(name)
        if (value === undefined) throw new Refusal(`The macros file has no $${name}.`)
        return value
      }),
    shortened: (source: string): string => source.replace(USES, (whole) => names.get(whole) ?? whole),
  }
}

/** The blocks at which flows begin: they start others, and nothing in this blueprint starts them. */
export const startsOf = (rows: readonly Row[]): Row[] => {
  const flows = present(rows).map((row) => ({ row, block: fieldsOf(row) }))
  const isFlow = (pin: { type?: string } | null) => pin?.type === 'flow'
  return flows.filter(({ block }) => block.out_pins?.some(isFlow) && !block.in_pins?.some(isFlow)).map(({ row }) => row)
}
