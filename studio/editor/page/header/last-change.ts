import { numberOf } from '#components/format/row'
import { counted } from '#components/format/texts'
import { ClusterRest } from '#core/cluster/cluster-rest'
import { Format } from '#core/text/format'
import { scopedStorageKey } from '#core/window/scoped-storage'
import { Utils } from '#core/utils'
import { isObject } from '#libs/values'
import { onBeforeUnmount, shallowRef, type ShallowRef } from 'vue'
import type { BlockChange } from '../../ground/blocks'
import type { Foundation } from '../../ground/foundation'
import { createLifetime } from '#core/events/lifetime'

type ChangeRecord = Record<string, unknown>

const REFRESH_MS = 60_000
/** Saved blocks arrive one after another. The last change is read after this time. */
const SETTLED_MS = 500
const RECENT_SECONDS = 12 * 60 * 60
const FIELDS = ['created_by', 'actions_deleted', 'actions_modified', 'actions_created', 'revisions']

const createdAt = (record: ChangeRecord | null): number =>
  isObject(record?._meta) ? numberOf(record._meta.created) : 0

/** A text such as "Joost Verhagen • 3 changes • 12 minutes ago", with the parts that are known. */
export function lastModifiedText(record: ChangeRecord | null, nowSeconds = Date.now() / 1000): string {
  if (!isObject(record?._meta)) return ''
  const { actions_created, actions_modified, actions_deleted, revisions } = record
  const blocks = [actions_created, actions_modified, actions_deleted].reduce<number>((sum, n) => sum + numberOf(n), 0)
  const count = blocks || (Array.isArray(revisions) ? revisions.length : 0)
  const at = createdAt(record)
  const when = at && (nowSeconds - at < RECENT_SECONDS ? Format.dateHuman(at) : Format.dateCustom(at, 'MMM D, YYYY'))
  const parts = [Utils.getCreatedByName(record), count && counted(count, 'change'), when]
  return parts.filter(Boolean).join(' • ')
}

/** Tells who saved the blueprint last. The operator's own save counts at once, even before the cluster lists it. */
export function useLastChange(
  guid: string,
  { blocks, cluster, hub, state }: Pick<Foundation, 'blocks' | 'cluster' | 'hub' | 'state'>,
): ShallowRef<string> {
  const text = shallowRef('')
  const key = scopedStorageKey(ClusterRest.customHost, `bp_last_modified_${guid}`)
  const lifetime = createLifetime()

  function ownSave(): ChangeRecord | null {
    try {
      const stored: unknown = JSON.parse(sessionStorage.getItem(key) ?? 'null')
      return isObject(stored) ? stored : null
    } catch {
      return null
    }
  }

  let newest = ownSave()
  /** The cluster may name an older save than before, as when two of its answers come in the wrong order. */
  function show(record: ChangeRecord | null): void {
    if (createdAt(record) >= createdAt(newest)) newest = record
    text.value = lastModifiedText(newest)
  }

  async function refresh(): Promise<void> {
    if (document.hidden) return
    const must = [{ term: { 'blueprint_guid.keyword': { value: guid } } }]
    const order = { sort: { '_meta.created': 'desc' }, fields: FIELDS }
    const body = { limit: 1, request_cache: false, bool: { must }, ...order }
    const answer = await cluster.request('POST', 'blueprintchanges/search', { body }).catch(() => null)
    if (!Array.isArray(answer)) return
    const listed: ChangeRecord | null = isObject(answer[0]) ? answer[0] : null
    if (createdAt(listed) >= createdAt(ownSave())) sessionStorage.removeItem(key)
    show(listed)
  }

  lifetime.follow(hub, 'bp:save:completed', (record) => {
    sessionStorage.setItem(key, JSON.stringify(record))
    show(record)
  })
  // A block that comes, changes or goes without leaving a draft shows that somebody has saved, or gone back to a snapshot.
  let cancel = () => {}
  const isSettled = ({ after }: BlockChange) => !after?.modified_user
  function follow(changes: readonly BlockChange[]): void {
    if (state.isLoading || !changes.some(isSettled)) return
    cancel()
    cancel = lifetime.after(SETTLED_MS, () => void refresh())
  }
  lifetime.own(blocks.onChange(follow))
  lifetime.listen(document, 'visibilitychange', refresh)
  const timer = setInterval(refresh, REFRESH_MS)
  lifetime.own(() => clearInterval(timer))
  onBeforeUnmount(lifetime.dispose)
  void refresh()
  return text
}
