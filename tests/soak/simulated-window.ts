/*
 * Joins the editor's own modules to a cluster connection without drawing anything, so that several
 * people can work in one process. Broadcasts come in through the channel and go to the drafts by
 * event name, while `read` fetches the stored blocks and merges them with what the window already
 * holds. Both sides share `blocks` and the set `gone`, which keeps a fetched row from bringing
 * back a block whose removal was heard. The first read must be over before the caller gets `act`,
 * `shown` and `close`.
 */
import { updatesOf } from '#core/blueprints/blueprint-channel'
import type { BroadcastMessage } from '#core/cluster/cluster-socket'
import { ClusterRest } from '#core/cluster/cluster-rest'
import { createScene } from '../../studio/editor/canvas/scene'
import { createWiring } from '../../studio/editor/canvas/wiring/wiring'
import { fetchActions } from '../../studio/editor/canvas/loading/fetch-actions'
import { blocksIn, isEdit } from '../../studio/editor/canvas/loading/heard-edits'
import { lookAtCanvas } from '../../studio/editor/canvas/loading/read-blocks'
import { reconcileCachedActions } from '../../studio/editor/canvas/loading/reconcile'
import type { Editor } from '../../studio/editor/editor'
import { createDrafts } from '../../studio/editor/edits/drafts/drafts'
import { createHistory } from '../../studio/editor/edits/history/history'
import { createJournal } from '../../studio/editor/edits/journal/journal'
import { testGround } from '../../studio/editor/ground/test-ground'
import { readBlock } from '../../studio/editor/model/read-block'
import { createSnapshots } from '../../studio/editor/tools/snapshots/snapshots'
import { createTimeline } from '../../studio/editor/tools/timeline/timeline'
import { connect } from '../support/connect'
import { act, fieldsOf, listen, type Deed } from './deeds'

/** Everything between one operator's canvas and the cluster. Each window needs modules of its own, as in a browser. */
export async function openWindow(username: string, token: string, guid: string, hear: Window['hear']) {
  // What a window stores goes by its host.
  const host = (ClusterRest.customHost = `${username}.local`)
  const { hub, cluster, followChannel, untilHeard } = connect(host, token)
  // One person lacks one right, so refused work comes up too; every other question is answered
  // with yes.
  const mayEdit = (right: string) => username !== 'ines' || right !== 'setting_save_blueprints'
  const ground = testGround({ cluster, hub, user: { username }, mayEdit })
  const { blocks, state, types } = ground
  const journal = createJournal()
  const drafts = createDrafts({ ...ground, journal })
  const history = createHistory({ ...ground, journal, drafts })
  // Drains the drafts before reading, so that the rows are fetched after the window's own writes.
  const loading = { refresh: () => drafts.drain().then(read) }
  const timeline = createTimeline({ ...ground, drafts, journal, loading, layout: { closeLayoutBar() {} } } as never)
  const snapshots = createSnapshots({ ...ground, drafts })
  const scene = createScene({ ...ground, changed() {}, moved() {} })
  const canvas = { scene, gestures: [], overlays: [], thinning: [], layers: [], stage: { redraw() {} } }
  const wiring = createWiring({ ...ground, drafts, canvas })
  const views = { timeline, snapshots }
  const editor = { ...ground, drafts, history, wiring, views } as unknown as Editor

  const channel = updatesOf(guid)
  const hears: Record<string, (broadcast: BroadcastMessage) => unknown> = {
    'guid-unsaved': drafts.broadcastUnsaved,
    'bulk-unsaved': drafts.broadcastUnsavedBulk,
    'user-joined': drafts.broadcastJoined,
    'user-left': drafts.broadcastLeft,
    'blocks-edited': drafts.broadcastEdited,
    'edits-asked': drafts.toldEdits.hearAsked,
    'edits-told': drafts.toldEdits.hearAnswer,
    'contributors-asked': drafts.toldContributors.hearAsked,
    'contributors-told': drafts.toldContributors.hearAnswer,
    'wires-found': drafts.halfWires.hearFound,
    'edit-replaced': drafts.broadcastReplaced,
  }
  // Guids whose latest heard edit says that they are gone. A later edit that isn't a removal takes
  // the guid out again.
  const gone = new Set<string>()
  followChannel(channel, {
    hear(broadcast) {
      for (const one of isEdit(broadcast) ? blocksIn(broadcast) : []) gone[one.isGone ? 'add' : 'delete'](one.guid)
      // A broadcast without a target counts as meant for this window, and one for another socket
      // stops here. The line above has noted removals by then, whoever the target is.
      const { event = '', target_websocket_id: target = cluster.websocket_id } = broadcast
      if (target === cluster.websocket_id) hears[event]?.(broadcast)
    },
  })

  /** As loading does after each connection. */
  async function read(): Promise<void> {
    if (state.timelineMode) return
    void cluster.request('POST', `blueprintactions/users/join/${guid}`).catch(() => {})
    let before = lookAtCanvas(blocks, drafts.isPending)
    // The look is taken again inside, right before the wait and the fetch, so that `before`
    // belongs to these rows. The channel is awaited first: what others change after the fetch then
    // arrives as a broadcast.
    const rows = await drafts.readBetweenWrites(async () => {
      before = lookAtCanvas(blocks, drafts.isPending)
      await untilHeard(channel)
      return fetchActions(cluster, guid, false)
    })
    await types.loadTypesFromCache(rows.map(({ type }) => String(type)))
    // A block is the window's own if it was pending at the look, is pending now, or is no longer
    // the same record object. A row that is new here has no record then or now, undefined on both
    // sides, and so isn't ours.
    const isOurs = (one: string) =>
      before.pending.has(one) || drafts.isPending(one) || blocks.records.get(one) !== before.shown.get(one)
    const fresh = rows.flatMap((row) => readBlock(row) ?? []).filter(({ _meta }) => !gone.has(_meta.guid))
    const { apply, removeGuids } = reconcileCachedActions(blocks.records, fresh, isOurs)
    blocks.put(apply)
    blocks.remove(removeGuids)
    void drafts.toldContributors.ask()
    drafts.halfWires.look()
  }
  // Without a connection removals and returns go unheard, so `gone` is out of date and starts
  // empty. An opening during the first load begins no second read.
  hub.on('connection:state', (connection) => {
    if (connection !== 'open') gone.clear()
    else if (!state.isLoading) void read().catch(() => {})
  })
  state.blueprint = { _meta: { guid }, tags: [] }
  // A failure here rejects `openWindow`, whereas reads after a later connection drop theirs.
  await read()
  state.isLoading = false

  /** Deeds find their window where a browser has it. */
  function inside<Answer>(run: () => Answer): Answer {
    // All simulated windows share one global `window`, so each call puts its own editor there
    // first. Code that looks there after an await may find another person's.
    Object.assign(window, { editor, fieldsOf, hear })
    return run()
  }
  inside(listen)
  return {
    drafts,
    act: (deed: Deed) => inside(() => act(deed)),
    shown: () => fieldsOf(blocks.records.values()),
    close() {
      for (const { dispose } of [wiring, snapshots, timeline]) dispose()
      history.dispose()
      drafts.dispose()
      cluster.closeConnection()
    },
  }
}
