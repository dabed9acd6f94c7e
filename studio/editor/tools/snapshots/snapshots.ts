import { isNoAnswer } from '#core/cluster/cluster-rest'
import { listOf, messageOf, textOf } from '#libs/values'
import { defineAsyncComponent, shallowRef } from 'vue'
import type { Drafts } from '../../edits/drafts/drafts'
import type { Foundation } from '../../ground/foundation'
import { createLifetime } from '#core/events/lifetime'
import { createCaptureCard } from './capture-card'
import { readSnapshot, type Snapshot } from './snapshot'

export type SnapshotsOptions = Pick<Foundation, 'cluster' | 'hub' | 'isReadOnly' | 'notify' | 'panels' | 'state'> & {
  drafts: Pick<Drafts, 'drain' | 'updateBlueprint'>
}

/** Seconds for which a notice is shown. */
const SHOWN_S = 5
/** An Enter that follows a snapshot so soon, without a new label, was meant for the same one. */
const SAME_MS = 500
/** Pauses before each look at the list for a snapshot whose answer was lost. */
const LOOK_AFTER_MS = [0, 3000, 10_000]
const MAYBE_TAKEN = 'The cluster did not answer. Look at the list again before you take another one.'
const MAYBE_RESTORED = 'It may still be at work, so look at the canvas before you restore again.'

const SnapshotsPanel = defineAsyncComponent(() => import('./SnapshotsPanel.vue'))

/** Lists, takes and restores snapshots of the open blueprint. */
export function createSnapshots({ cluster, hub, isReadOnly, notify, panels, state, drafts }: SnapshotsOptions) {
  const lifetime = createLifetime()
  const active = shallowRef(false)
  /** Whether the panel has been open. It stays mounted, as a snapshot beside the canvas outlives the list. */
  const mounted = shallowRef(false)
  const loading = shallowRef(false)
  /** The reason why there is no list. */
  const loadError = shallowRef('')
  const creating = shallowRef(false)
  const restoring = shallowRef(false)
  const label = shallowRef('')
  const snapshots = shallowRef<readonly Snapshot[]>([])
  const confirmingRestore = shallowRef<string | null>(null)
  const card = createCaptureCard()
  lifetime.own(card.stop)
  let takenAt = 0
  /** Number of the last request for the list. Answers to earlier ones are ignored. */
  let asked = 0

  const listPath = () => `blueprints/snapshots/${encodeURIComponent(state.blueprint!._meta.guid)}`

  async function loadSnapshots(): Promise<void> {
    const own = ++asked
    loading.value = true
    let reason = ''
    let list: readonly Snapshot[] = []
    try {
      const answer = await cluster.request('GET', listPath())
      list = Array.isArray(answer) ? answer.flatMap((record) => readSnapshot(record) ?? []) : []
    } catch (error) {
      reason = messageOf(error)
      if (own === asked) notify({ title: 'Could not load snapshots', text: reason, tone: 'red', seconds: SHOWN_S })
    }
    if (own !== asked) return
    snapshots.value = list
    loadError.value = reason
    loading.value = false
  }

  function toggle(): void {
    if (!state.blueprint) return
    active.value = !active.value
    mounted.value = true
    if (active.value) void loadSnapshots()
  }
  lifetime.follow(hub, 'bp:snapshots:toggle', toggle)

  /** Sends the last edits first, since the cluster copies or drops what it has. */
  async function sendPending(): Promise<void> {
    if (!(await drafts.drain())) throw new Error('The last changes could not be sent')
  }

  /** Looks for a snapshot whose answer was lost: it may have been taken, and a second one would only confuse. */
  async function findTaken(known: ReadonlySet<string>): Promise<Snapshot> {
    for (const pause of LOOK_AFTER_MS) {
      await new Promise((resolve) => setTimeout(resolve, pause))
      await loadSnapshots()
      const taken = snapshots.value.find((one) => !known.has(one._meta.guid) && (one.label ?? '') === label.value)
      if (taken) return taken
    }
    throw new Error(MAYBE_TAKEN)
  }

  async function createSnapshot(): Promise<void> {
    if (creating.value || (!label.value && Date.now() - takenAt < SAME_MS)) return
    creating.value = true
    card.start()
    try {
      await sendPending()
      const known = loadError.value ? null : new Set(snapshots.value.map(({ _meta }) => _meta.guid))
      const asked = cluster.request('POST', listPath(), { body: { label: label.value } })
      const made = await asked.then(readSnapshot, (error: unknown) => {
        if (!isNoAnswer(error)) throw error
        if (!known) throw new Error(MAYBE_TAKEN)
        return findTaken(known)
      })
      if (!made) throw new Error('The cluster sent no snapshot')
      label.value = ''
      card.finish(made)
      await loadSnapshots()
      takenAt = Date.now()
    } catch (error) {
      card.fail(messageOf(error))
    }
    creating.value = false
  }

  async function restoreSnapshot(guid: string): Promise<void> {
    if (restoring.value || isReadOnly.value) return
    restoring.value = true
    try {
      await sendPending()
      hub.emit('bp:restore:started')
      const path = `blueprints/snapshot/${encodeURIComponent(guid)}/restore`
      const result = await cluster.request<Record<string, object>>('POST', path, { body: { confirm: true } })
      const changed = ['restored', 'recreated', 'removed'].map((name) => listOf(result?.[name]).map(textOf))
      hub.emit('bp:restore:ended', changed.flat())
      const [restored, recreated, removed] = changed.map(({ length }) => length)
      const failed = Object.keys(result?.failed ?? {}).length
      const summary = `${restored} restored, ${recreated} recreated, ${removed} removed`
      const text = failed ? `${summary}, ${failed} FAILED` : summary
      notify({ title: 'Snapshot restored', text, tone: failed ? 'yellow' : 'green', seconds: SHOWN_S })
      confirmingRestore.value = null
      void drafts.updateBlueprint()
    } catch (error) {
      // Without an answer nobody knows whose return the next changes are. The saves will tell.
      hub.emit('bp:restore:ended', null)
      if (isNoAnswer(error)) notify({ title: 'The cluster did not answer', text: MAYBE_RESTORED, tone: 'yellow' })
      else notify({ title: 'Restore failed', text: messageOf(error), tone: 'red', seconds: SHOWN_S })
    }
    restoring.value = false
  }

  /** Closes an open question first, then the panel. */
  function close(): void {
    if (confirmingRestore.value) confirmingRestore.value = null
    else active.value = false
  }

  panels.push({ component: SnapshotsPanel, shown: () => mounted.value })

  return {
    active,
    loading,
    loadError,
    creating,
    restoring,
    label,
    snapshots,
    confirmingRestore,
    capture: card.capture,
    toggle,
    close,
    loadSnapshots,
    createSnapshot,
    restoreSnapshot,
    dispose: lifetime.dispose,
  }
}

export type Snapshots = ReturnType<typeof createSnapshots>
