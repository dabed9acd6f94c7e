import type { RevisionOperation } from '../journal/journal'

/** What a save tells the cluster about itself; the timeline shows it. */
export function revisionRecord(operations: readonly RevisionOperation[]) {
  const count = (wanted: string) => operations.filter(({ type }) => type === wanted).length
  return {
    id: crypto.randomUUID(),
    timestamp: Date.now(),
    description: 'Changes since last save',
    operations: JSON.stringify(operations),
    delete_actions_count: count('delete'),
    modified_actions_count: count('update'),
    created_actions_count: count('create'),
  }
}
