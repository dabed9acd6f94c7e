import type { ActionRecord } from '../../model/records'

export interface Reconciled {
  readonly apply: readonly ActionRecord[]
  readonly removeGuids: readonly string[]
}

/** What the canvas lacks of the cluster's blocks. Protected ones are left out, since this window knows them better. */
export function reconcileCachedActions(
  canvas: ReadonlyMap<string, ActionRecord>,
  fresh: readonly ActionRecord[],
  isProtected: (guid: string) => boolean,
): Reconciled {
  const seen = new Set(fresh.map(({ _meta }) => _meta.guid))
  const isNews = ({ _meta }: ActionRecord) => {
    const hash = canvas.get(_meta.guid)?._meta.update_hash
    return !hash || hash !== _meta.update_hash
  }
  return {
    apply: fresh.filter((block) => !isProtected(block._meta.guid) && isNews(block)),
    removeGuids: [...canvas.keys()].filter((guid) => !seen.has(guid) && !isProtected(guid)),
  }
}
