import type { AttachAnswer } from '#libs/assistant/conversations'
import type { AttachmentKind } from '#libs/assistant/engines'
import { messageOf } from '#libs/values'
import type { Off } from '#runtime/types'
import { randomBytes } from 'node:crypto'
import {
  chmodSync,
  constants,
  copyFileSync,
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
} from 'node:fs'
import { chmod, copyFile, mkdir, rm, stat, writeFile } from 'node:fs/promises'
import { basename, join, posix } from 'node:path'
import type { Logger } from '../../lib/types'
import type { PlacedAttachment } from '../engines/contract'

/** Files that one page may hold for a cluster, and that go with one message. */
export const MAX_FILES = 8
const MAX_BYTES = 10 * 1024 * 1024
/** A picture up to this size goes with the message itself. */
const MAX_INLINE_BYTES = 4 * 1024 * 1024
const STAGED_TTL_MS = 60 * 60_000
const NAME_CHARS = 80

const IMAGE_TYPES = new Map([
  ['.png', 'image/png'],
  ['.jpg', 'image/jpeg'],
  ['.jpeg', 'image/jpeg'],
  ['.gif', 'image/gif'],
  ['.webp', 'image/webp'],
])
const TEXT_TYPES =
  '.txt .md .json .csv .tsv .xml .yaml .yml .html .htm .css .js .mjs .ts .vue .sql .log .blueprint .ini .toml'.split(
    ' ',
  )
/** Of the files that engines can read, without the dots. */
export const FILE_EXTENSIONS = [...IMAGE_TYPES.keys(), '.pdf', ...TEXT_TYPES].map((extension) => extension.slice(1))

const extensionOf = (name: string): string => posix.extname(name).toLowerCase()

/** Null: no engine can read it. */
function kindOf(name: string): AttachmentKind | null {
  const extension = extensionOf(name)
  if (IMAGE_TYPES.has(extension)) return 'image'
  if (extension === '.pdf') return 'pdf'
  return TEXT_TYPES.includes(extension) ? 'text' : null
}

/** The name that a file is kept under, on any system; null: nothing usable is left of it. */
function safeName(given: string): string | null {
  const last = given.replaceAll('\\', '/').split('/').findLast(Boolean) ?? ''
  const name = last
    .normalize('NFKC')
    .replace(/[^A-Za-z0-9._ -]/g, '_')
    .replace(/ +/g, ' ')
    .replace(/^[. ]+/, '')
    .trimEnd()
  if (!name) return null
  const extension = name.includes('.') ? name.slice(name.lastIndexOf('.')) : ''
  const stem = name.slice(0, name.length - extension.length)
  return stem.slice(0, Math.max(1, NAME_CHARS - extension.length)) + extension
}

/** A file in the folder that an engine works in. */
export interface PlacedFile extends PlacedAttachment {
  name: string
  kind: AttachmentKind
  size: number
}

const folderIn = (workspace: string): string => join(workspace, 'attachments')

/** No file that lies there already is replaced. */
function freeName(folder: string, name: string): string {
  const { name: stem, ext } = posix.parse(name)
  for (let number = 2, free = name; ; free = `${stem} ${number++}${ext}`)
    if (!existsSync(join(folder, free))) return free
}

/** Copies a file into the folder of a conversation. Fails as files do. */
export function placeFile(source: string, workspace: string, wanted: string): PlacedFile {
  const folder = folderIn(workspace)
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  const name = freeName(folder, wanted)
  const target = join(folder, name)
  copyFileSync(source, target, constants.COPYFILE_EXCL)
  chmodSync(target, 0o600)
  const { size } = lstatSync(target)
  const mediaType = size <= MAX_INLINE_BYTES ? IMAGE_TYPES.get(extensionOf(name)) : undefined
  return {
    name,
    path: `attachments/${name}`,
    kind: kindOf(name)!,
    size,
    ...(mediaType && { mediaType, data: readFileSync(target, 'base64') }),
  }
}

/** The files that were attached to a conversation, by their names. Links don't count: they may lead anywhere. */
export function attachedFiles(workspace: string): Map<string, string> {
  const folder = folderIn(workspace)
  if (!existsSync(folder)) return new Map()
  const files = readdirSync(folder, { withFileTypes: true }).filter((entry) => entry.isFile() && kindOf(entry.name))
  return new Map(files.map(({ name }) => [name, join(folder, name)]))
}

/** Who holds a ticket: a page, on one cluster. */
export interface FileOwner {
  cluster: string
  page: { on(e: 'destroyed' | 'replaced', f: () => void): Off }
}

interface Staged extends FileOwner {
  id: string
  name: string
  path: string
  at: number
  forgetPage: Off
}

/**
 * The files that the operator hands to the Assistant. A page gets tickets for them, and never learns or names a path:
 * what the cluster writes into a page could otherwise have any file of this machine sent.
 */
export function createAttachments({
  dir,
  now = Date.now,
  log,
}: {
  /** For this alone: what another run left there is removed. */
  dir: string
  now?: () => number
  log: Logger
}) {
  rmSync(dir, { recursive: true, force: true })
  const staged = new Map<string, Staged>()

  const removeFolder = (id: string): Promise<void> =>
    rm(join(dir, id), { recursive: true, force: true }).catch((error: unknown) =>
      log.warn('could not remove a staged attachment:', messageOf(error)),
    )
  function discard(id: string): void {
    staged.get(id)?.forgetPage()
    if (staged.delete(id)) void removeFolder(id)
  }
  const ownedBy = ({ cluster, page }: FileOwner): Staged[] =>
    [...staged.values()].filter((entry) => entry.cluster === cluster && entry.page === page)

  async function stage(
    { cluster, page }: FileOwner,
    given: string,
    size: number,
    write: (path: string) => Promise<void>,
  ): Promise<AttachAnswer> {
    for (const { id, at } of staged.values()) if (now() - at > STAGED_TTL_MS) discard(id)
    const refuse = (reason: string) => ({ ok: false, reason, name: given }) as const
    const name = safeName(given)
    if (!name) return refuse('name')
    const kind = kindOf(name)
    if (!kind) return refuse('type')
    if (size === 0) return refuse('empty')
    if (size > MAX_BYTES) return refuse('size')
    if (ownedBy({ cluster, page }).length >= MAX_FILES) return refuse('too-many')

    const id = `att-${randomBytes(8).toString('hex')}`
    const path = join(dir, id, name)
    // Another document in the page knows nothing of the tickets.
    const ends = (['destroyed', 'replaced'] as const).map((event) => page.on(event, () => discard(id)))
    const forgetPage = () => ends.forEach((off) => off())
    // Before the file is there, so that it counts at once.
    staged.set(id, { id, cluster, page, name, path, at: now(), forgetPage })
    try {
      await mkdir(join(dir, id), { recursive: true, mode: 0o700 })
      await write(path)
      if (!staged.has(id)) throw new Error('its page is gone')
      return { ok: true, ticket: { id, name, size, kind } }
    } catch (error) {
      log.warn('could not stage an attachment:', messageOf(error))
      discard(id)
      await removeFolder(id)
      return { ok: false, reason: 'failed' }
    }
  }

  return {
    /** `source` comes from the system's own dialog, and from nowhere else. */
    async stagePicked(owner: FileOwner, source: string): Promise<AttachAnswer> {
      const name = basename(source)
      // A link that the operator has picked is their choice.
      const facts = await stat(source).catch(() => null)
      if (!facts?.isFile()) return { ok: false, reason: 'missing', name }
      return stage(owner, name, facts.size, async (path) => {
        await copyFile(source, path)
        await chmod(path, 0o600)
      })
    },

    /** What was pasted or dropped on the page. */
    async stageBytes(owner: FileOwner, given: string, bytes: unknown): Promise<AttachAnswer> {
      const name = given.slice(0, NAME_CHARS)
      if (!(bytes instanceof Uint8Array)) return { ok: false, reason: 'empty', name }
      const answer = await stage(owner, given, bytes.length, (path) => writeFile(path, bytes, { mode: 0o600 }))
      return answer.ok || answer.name === undefined ? answer : { ...answer, name }
    },

    remove(owner: FileOwner, id: string): boolean {
      const isHeld = ownedBy(owner).some((entry) => entry.id === id)
      if (isHeld) discard(id)
      return isHeld
    },

    /** Lays the files of a message into its conversation's folder. Their tickets stay good until `spend`. */
    place(owner: FileOwner, ids: readonly string[], workspace: string) {
      const own = new Map(ownedBy(owner).map((entry) => [entry.id, entry]))
      const entries = [...new Set(ids)].slice(0, MAX_FILES).flatMap((id) => own.get(id) ?? [])
      const files = entries.flatMap(({ path, name }): PlacedFile[] => {
        try {
          return [placeFile(path, workspace, name)]
        } catch (error) {
          log.warn('could not hand an attachment to the conversation:', messageOf(error))
          return []
        }
      })
      return {
        files,
        /** The engine has the message. */
        spend: () => entries.forEach(({ id }) => discard(id)),
        /** It wasn't taken: the next try brings the files anew. */
        takeBack: () => files.forEach(({ name }) => rmSync(join(folderIn(workspace), name), { force: true })),
      }
    },
  }
}

export type Attachments = ReturnType<typeof createAttachments>
