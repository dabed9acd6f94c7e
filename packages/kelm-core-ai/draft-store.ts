import { join } from 'node:path'
import type { Fields } from './cluster/blocks'
import { readJson, replaceFile } from './files'

type Drafts = Record<string, Fields>

/**
 * Unsaved work that a draft took the place of, by blueprint and block. Discarding the draft gives it back, also after
 * a restart. Without a folder it lasts as long as the process.
 */
export function createDraftStore(dir?: string) {
  const known = new Map<string, Promise<Drafts>>()
  let writing: Promise<void> = Promise.resolve()
  const pathOf = (blueprint: string) => (dir ? join(dir, `${blueprint}.json`) : null)

  function read(blueprint: string): Promise<Drafts> {
    const path = pathOf(blueprint)
    const drafts =
      known.get(blueprint) ?? (path ? readJson<Drafts>(path) : Promise.resolve(null)).then((all) => all ?? {})
    known.set(blueprint, drafts)
    return drafts
  }

  return {
    read,
    /** Keeps the work beneath a block's draft; null: there is none any more. Fails when it could not be written. */
    async change(blueprint: string, changes: Record<string, Fields | null>): Promise<void> {
      const drafts = await read(blueprint)
      const news = Object.entries(changes).filter(([guid, draft]) => draft || Object.hasOwn(drafts, guid))
      if (news.length === 0) return
      for (const [guid, draft] of news) {
        if (draft) drafts[guid] = draft
        else delete drafts[guid]
      }
      const path = pathOf(blueprint)
      if (!path) return
      writing = writing.catch(() => {}).then(() => replaceFile(path, JSON.stringify(drafts)))
      await writing
    },
  }
}

export type DraftStore = ReturnType<typeof createDraftStore>
