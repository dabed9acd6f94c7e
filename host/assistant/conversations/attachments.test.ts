/*
 * Tests the attachments with real files in a temporary folder, while the clock and the pages are
 * moved by hand. Each test calls `start` for a store and folder of its own, stages files as picked
 * or as bytes, and then looks at the answers and at what lies on the disk. Removal goes on in the
 * background, so the tests poll for an emptied folder instead of reading it once.
 */
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { recordingLog, temporaryFolder } from '../../lib/test-tools'
import { createAttachments, type FileOwner } from './attachments'

const MIB = 1024 * 1024

/** Attachments on a disk, with the operator's own files beside them. */
function start() {
  const home = temporaryFolder()
  const dir = join(home, 'staged')
  // Stands for what an earlier run has left. It has to be there before `createAttachments`, which
  // clears the folder.
  mkdirSync(join(dir, 'att-old'), { recursive: true })
  const clock = { time: 0 }
  const attachments = createAttachments({ dir, now: () => clock.time, log: recordingLog() })
  // A page that takes listeners without regard to the event's name: `close` calls them all, as if
  // it were both destroyed and replaced.
  const page = (): FileOwner['page'] & { close(): void } => {
    const listeners = new Set<() => void>()
    return {
      on: (_: string, f: () => void) => (listeners.add(f), () => void listeners.delete(f)),
      close: () => listeners.forEach((f) => f()),
    }
  }
  const owner = { cluster: 'a', page: page() }
  const file = (name: string, bytes: number) => {
    const path = join(home, name)
    writeFileSync(path, '')
    // Stretches the empty file to its size without writing the bytes, so 10 MiB costs next to
    // nothing.
    truncateSync(path, bytes)
    return path
  }
  // The content is the name itself, so "a.png" has 5 bytes. Gives the ticket's id, or the reason
  // for the refusal.
  const bytes = async (name: string, from: FileOwner = owner) => {
    const answer = await attachments.stageBytes(from, name, Buffer.from(name))
    return answer.ok ? answer.ticket.id : answer.reason
  }
  return { attachments, owner, page, clock, home, dir, file, bytes, workspace: join(home, 'workspace') }
}

test('of what the operator picks, only files that an engine can read are taken, as copies of their own', async () => {
  const { attachments, owner, home, dir, file } = start()
  // Not even the staging folder is left: it is made again with the first file.
  expect(readdirSync(home)).toEqual([])
  const pick = async (path: string) => {
    const answer = await attachments.stagePicked(owner, path)
    return answer.ok ? answer.ticket : [answer.reason, answer.name]
  }
  // Exactly the largest size allowed; one byte more is refused further down.
  const picture = file('Plan 1.PNG', 10 * MIB)
  chmodSync(picture, 0o644)
  const ticket = await pick(picture)
  expect(ticket).toEqual({
    id: expect.stringMatching(/^att-[0-9a-f]{16}$/),
    name: 'Plan 1.PNG',
    size: 10 * MIB,
    kind: 'image',
  })
  const { id } = ticket as { id: string }
  expect([existsSync(join(dir, id, 'Plan 1.PNG')), existsSync(picture)]).toEqual([true, true])

  symlinkSync(picture, join(home, 'link.png'))
  mkdirSync(join(home, 'folder.txt'))
  expect(await pick(join(home, 'link.png'))).toMatchObject({ size: 10 * MIB })
  expect(await pick(file('report.pdf', 1))).toMatchObject({ kind: 'pdf' })
  // The folder has an extension that engines can read, so only the check for a regular file can
  // refuse it.
  expect(await pick(join(home, 'folder.txt'))).toEqual(['missing', 'folder.txt'])
  expect(await pick(join(home, 'deleted.txt'))).toEqual(['missing', 'deleted.txt'])
  expect(await pick(file('large.txt', 10 * MIB + 1))).toEqual(['size', 'large.txt'])
  expect(await pick(file('empty.txt', 0))).toEqual(['empty', 'empty.txt'])
  expect(await pick(file('all.zip', 9))).toEqual(['type', 'all.zip'])
  // The picture, the link and the PDF; what was refused has left nothing behind.
  expect(readdirSync(dir)).toHaveLength(3)
})

test.each([
  ['C:\\Users\\ann\\report.PDF', 'report.PDF'],
  ['../../.ssh/résumé.pdf', 'r_sum_.pdf'],
  ['  a\t  b😀 .md', 'a_ b__ .md'],
  [`${'x'.repeat(200)}.md`, `${'x'.repeat(77)}.md`],
  ['.png', 'type'],
  ['...', 'name'],
])('a dropped file named %j is kept as %j', async (given, kept) => {
  // The long name keeps its ".md" and gets 80 - 3 = 77 characters before it. ".png" loses its dot
  // and so has no extension left, and of "..." nothing remains.
  const { attachments, owner } = start()
  const answer = await attachments.stageBytes(owner, given, Buffer.from('x'))
  expect(answer.ok ? answer.ticket.name : answer.reason).toBe(kept)
})

test('a ticket is good for its own page and cluster, until the message was taken', async () => {
  const { attachments, owner, page, bytes, workspace, dir } = start()
  const [picture, text] = [await bytes('a.png'), await bytes('b.txt')]
  // The picture is named twice, but is placed once.
  const place = (from: FileOwner) => attachments.place(from, [picture, picture, text], workspace)
  for (const stranger of [
    { ...owner, cluster: 'b' },
    { ...owner, page: page() },
  ]) {
    expect(place(stranger).files).toEqual([])
    expect(attachments.remove(stranger, picture)).toBe(false)
  }

  const data = Buffer.from('a.png').toString('base64')
  const image = { name: 'a.png', path: 'attachments/a.png', kind: 'image', size: 5, mediaType: 'image/png', data }
  const refused = place(owner)
  expect(refused.files).toEqual([image, { name: 'b.txt', path: 'attachments/b.txt', kind: 'text', size: 5 }])
  // Clears the workspace again. Without this the next try would find "a.png" taken and place "a
  // 2.png".
  refused.takeBack()
  const taken = place(owner)
  expect(taken.files[0]).toEqual(image)
  taken.spend()
  expect(place(owner).files).toEqual([])

  // The ticket is new, but the file of the message before still lies in the workspace and isn't
  // replaced.
  const again = attachments.place(owner, [await bytes('a.png')], workspace)
  expect(again.files[0]).toMatchObject({ name: 'a 2.png', path: 'attachments/a 2.png' })
  expect(readFileSync(join(workspace, 'attachments/a.png'), 'utf8')).toBe('a.png')
  again.spend()
  await expect.poll(() => readdirSync(dir)).toEqual([])
})

test('a page holds eight files, an hour long, and as long as it is there itself', async () => {
  const { bytes, owner, page, clock, dir } = start()
  const other = { ...owner, page: page() }
  for (const name of '12345678') expect(await bytes(`${name}.txt`)).toMatch(/^att-/)
  expect(await bytes('9.txt')).toBe('too-many')
  expect(await bytes('9.txt', other)).toMatch(/^att-/)
  // One minute past the hour. Old tickets go when the next file is staged, whichever page holds
  // them, so of the nine files none stays beside the new one.
  clock.time += 61 * 60_000
  expect(await bytes('9.txt')).toMatch(/^att-/)
  await expect.poll(() => readdirSync(dir)).toHaveLength(1)
  owner.page.close()
  await expect.poll(() => readdirSync(dir)).toEqual([])
})
