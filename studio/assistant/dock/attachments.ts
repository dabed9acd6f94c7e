import type { AttachAnswer, AttachmentTicket } from '#libs/assistant/conversations'
import type { Lifetime } from '#core/events/lifetime'
import { assistantAttachData, assistantAttachPick, assistantAttachRemove } from '#core/window/desktop'
import { shallowRef } from 'vue'

/**
 * Exactly this size still passes. It is tested before a file is read into memory, for files that
 * come through `attach`.
 */
const MOST_BYTES = 10 * 1024 * 1024
const MOST_FILES = 8
const NOTE_MS = 6000
const LONGEST_NAME = 40

/**
 * The texts for `size` and `too-many` repeat `MOST_BYTES` and `MOST_FILES` in words, so they have
 * to change together.
 */
const REFUSALS: Record<string, string> = {
  type: 'was not attached: only images, PDFs and text files can be read.',
  size: 'was not attached: it is larger than 10 MB.',
  empty: 'was not attached: it is empty.',
  'too-many': 'was not attached: a message takes eight files at most.',
  missing: 'could not be opened.',
  name: 'was not attached: its name could not be used.',
}

/** Why a file is not attached. */
export function refusalOf(name: string | undefined, reason: string): string {
  // Spreading the name cuts it between code points, so an emoji at the limit is not split in half.
  const subject = name ? `"${[...name].slice(0, LONGEST_NAME).join('')}"` : 'That file'
  // `Object.hasOwn` keeps a reason such as `toString` from finding an inherited function.
  return `${subject} ${Object.hasOwn(REFUSALS, reason) ? REFUSALS[reason] : 'could not be attached.'}`
}

/** A pasted image often has no name. */
export function nameOf({ name, type }: Pick<File, 'name' | 'type'>): string {
  const [, subtype] = type.split('/')
  return name || `pasted image.${subtype === 'jpeg' ? 'jpg' : subtype || 'png'}`
}

export function sizeText(bytes: number): string {
  const kb = bytes / 1024
  // Put this way round, the test catches NaN as well as 0 and negative sizes.
  if (!(bytes > 0)) return ''
  return kb >= 1024 ? `${Math.round((kb / 1024) * 10) / 10} MB` : `${Math.max(1, Math.round(kb))} KB`
}

/** The files of the message that is being written. The host process has them; the page holds tickets. */
export function createAttachments({
  cluster,
  lifetime,
}: {
  cluster: string
  lifetime: Pick<Lifetime, 'own' | 'after'>
}) {
  // The array is replaced and never changed in place, since a shallow ref reports nothing but a
  // new value.
  const files = shallowRef<readonly AttachmentTicket[]>([])
  /** Files on their way to the host process. One that is removed meanwhile is removed there as it arrives. */
  const arriving = shallowRef<readonly { name: string }[]>([])
  const note = shallowRef('')
  let stopNote = () => {}
  let isOver = false

  function refuse(name: string | undefined, reason: string): void {
    // Without this, the timer of an earlier note would wipe the new one too soon.
    stopNote()
    note.value = refusalOf(name, reason)
    stopNote = lifetime.after(NOTE_MS, () => void (note.value = ''))
  }
  const removeThere = ({ id }: AttachmentTicket) => void assistantAttachRemove(cluster, id)

  /** Takes files that the host process has already. */
  function add(more: readonly AttachmentTicket[]): void {
    // The set drops a ticket that is the same object as one already there.
    const all = [...new Set([...files.value, ...more])]
    // Whoever came first stays: of nine files, `splice(8)` keeps eight and returns the ninth,
    // which is then removed at the host process.
    const tooMany = all.splice(MOST_FILES)
    files.value = all
    if (tooMany[0]) refuse(tooMany[0].name, 'too-many')
    tooMany.forEach(removeThere)
  }

  async function attach(file: File): Promise<void> {
    const name = nameOf(file)
    if (file.size > MOST_BYTES) return refuse(name, 'size')
    // Entries are told apart by identity, so two files of the same name can be on their way at
    // once.
    const entry = { name }
    arriving.value = [...arriving.value, entry]
    // Only a file's own text can be read: a folder fails here, and a file that is gone.
    const bytes = await file.arrayBuffer().catch(() => null)
    const answer: AttachAnswer = bytes
      ? await assistantAttachData(cluster, name, new Uint8Array(bytes))
      : { ok: false, reason: 'missing' }
    // Looked up after the wait, because `leaveOut` and `clear` may have dropped the entry
    // meanwhile.
    const isWanted = arriving.value.includes(entry)
    if (answer.ok && isWanted) add([answer.ticket])
    else if (answer.ok) removeThere(answer.ticket)
    else if (isWanted) refuse(answer.name ?? name, answer.reason)
    // Comes after `add`, so that whoever watches `arriving` finds the ticket in `files` already.
    // The composer counts on this when it sends a waiting message.
    arriving.value = arriving.value.filter((other) => other !== entry)
  }

  function clear(): void {
    for (const file of files.value) removeThere(file)
    files.value = []
    arriving.value = []
    note.value = ''
  }
  // Emptying `arriving` makes a running `attach` give its ticket back. A running `pick` has no
  // entry there, so it asks `isOver` instead.
  lifetime.own(() => {
    isOver = true
    clear()
  })

  return {
    files: files as Readonly<typeof files>,
    arriving: arriving as Readonly<typeof arriving>,
    note: note as Readonly<typeof note>,
    add,
    attach,
    async pick(): Promise<void> {
      const { added, refused } = await assistantAttachPick(cluster)
      if (isOver) return added.forEach(removeThere)
      add(added)
      if (refused[0]) refuse(refused[0].name, refused[0].reason)
    },
    remove(file: AttachmentTicket): void {
      files.value = files.value.filter((other) => other !== file)
      removeThere(file)
    },
    leaveOut: (entry: { name: string }): void =>
      void (arriving.value = arriving.value.filter((other) => other !== entry)),
    /** Hands the files over to a message. */
    take(): readonly AttachmentTicket[] {
      // Nothing is removed at the host process here: the tickets belong to the message from now
      // on.
      const taken = files.value
      files.value = []
      note.value = ''
      return taken
    },
    clear,
  }
}

export type Attachments = ReturnType<typeof createAttachments>
