import type { Lifetime } from '#core/events/lifetime'
import { isSameWork } from '../journal/fields'
import type { ColleagueNews } from './colleague-news'
import type { Shown, Theirs } from './glossary'
import type { Writes } from './writes'

interface OwnRestoreOptions {
  username(): string
  writes: Pick<Writes, 'newest' | 'writeOf'>
  news: Pick<ColleagueNews, 'tellSaved'>
  lifetime: Pick<Lifetime, 'after'>
  isStillShown(copy: Shown): boolean
}

/** The cluster says what a return to a snapshot has changed within this time, and right after it has answered. */
const CHANGES_MS = 15_000
const AFTER_ANSWER_MS = 1000

/** Knows what the cluster changes because the operator goes back to a snapshot. They know what that costs. */
export function createOwnRestore({ username, writes, news, lifetime, isStillShown }: OwnRestoreOptions) {
  let until = 0
  /** The newest write before it. */
  let writeBefore = 0
  /** The blocks that it has changed, once the cluster has answered. */
  let changed: ReadonlySet<string> | undefined
  /** Colleagues' drafts that were saved meanwhile. */
  const saved = new Map<string, Shown>()
  const isTheirDraft = (shown: Shown | undefined): shown is Shown =>
    shown?.modified_user !== undefined && shown.modified_user !== username()

  /** Whether the block was written after the operator had gone back. */
  const isSince = (guid: string): boolean => (writes.writeOf(guid) ?? 0) > writeBefore

  return {
    isSince,
    /** Whether a change of this block that the cluster tells of now is a part of it. */
    hasChanged: (guid: string): boolean =>
      Date.now() < until && (changed === undefined || (changed.has(guid) && !isSince(guid))),

    /** They may save it themselves a moment before. What the return does to the block comes last. */
    note(guid: string, shown: Shown | undefined, block: Theirs | null): void {
      if (block && isTheirDraft(shown) && isSameWork(shown, block)) saved.set(guid, shown)
      else saved.delete(guid)
    },

    begin(): void {
      until = Date.now() + CHANGES_MS
      writeBefore = writes.newest()
      changed = undefined
      saved.clear()
    },

    /** What the cluster changes from now on, others have saved or gone back to. Without `guids` it failed. */
    end(guids: readonly string[] | null): void {
      until = guids ? Date.now() + AFTER_ANSWER_MS : 0
      changed = new Set(guids)
      // A colleague may have saved theirs in the same moment.
      const drafts = () => (guids ?? []).flatMap((guid) => saved.get(guid) ?? []).filter(isStillShown)
      lifetime.after(AFTER_ANSWER_MS, () => news.tellSaved(drafts()))
    },
  }
}
