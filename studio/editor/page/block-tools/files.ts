import type { Drafts } from '../../edits/drafts/drafts'
import type { Foundation } from '../../ground/foundation'
import type { Lifetime } from '#core/events/lifetime'
import type { ActionRecord } from '../../model/records'
import { uploadFile, type Asset } from './upload'

type FilesOptions = Pick<Foundation, 'blocks' | 'mayEdit'> & {
  drafts: Pick<Drafts, 'updateActionWithData'>
  lifetime: Lifetime
  upload?: typeof uploadFile
}

/** Uploaded files that arrive within this time are one step to undo. A slower one doesn't keep the others waiting. */
const TOGETHER_MS = 3000

/** Uploads files that the operator chooses for a block. The cluster keeps them. */
export function createFiles({ blocks, mayEdit, drafts, lifetime, upload = uploadFile }: FilesOptions) {
  const leaving = new AbortController()
  lifetime.own(() => leaving.abort())
  /** The files that were chosen last, by block. A new choice replaces uploads that are still running. */
  const newest = new Map<string, readonly File[]>()

  async function handleFiles(guid: string, files: readonly File[]): Promise<void> {
    if (!files.length) return
    newest.set(guid, files)
    const assets: (Asset | undefined)[] = []
    let written = 0
    function write(): void {
      const arrived = assets.filter((asset) => asset !== undefined)
      const block = blocks.records.get(guid)
      if (leaving.signal.aborted || !block || newest.get(guid) !== files || arrived.length === written) return
      written = arrived.length
      drafts.updateActionWithData({ ...block, assets: arrived }, { description: 'Uploaded files' })
    }

    const timer = setInterval(write, TOGETHER_MS)
    const take = async (file: File, index: number) => void (assets[index] = await upload(guid, file, leaving.signal))
    await Promise.all(files.map(take))
    clearInterval(timer)
    write()
  }

  /** Opens the system's file chooser. */
  function clickFileInput({ _meta: { guid } }: ActionRecord): void {
    if (!mayEdit()) return
    const input = document.createElement('input')
    Object.assign(input, { type: 'file', multiple: true, id: `file_input_${guid}` })
    input.addEventListener('change', () => void handleFiles(guid, [...(input.files ?? [])]))
    input.click()
  }

  return { handleFiles, clickFileInput }
}
