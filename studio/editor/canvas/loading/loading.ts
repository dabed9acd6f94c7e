import { updatesOf } from '#core/blueprints/blueprint-channel'
import { followChannel, untilHeard, type Channels } from '#core/cluster/channels'
import { ClusterRest, isNoAnswer, NoAnswerError } from '#core/cluster/cluster-rest'
import { ClusterSocket, type BroadcastMessage } from '#core/cluster/cluster-socket'
import { whenIdle } from '#core/window/idle'
import { shallowRef, watch } from 'vue'
import { messageOf } from '#libs/values'
import type { Canvas } from '../canvas'
import type { Drafts } from '../../edits/drafts/drafts'
import { cleanForWrite } from '../../model/read-block'
import type { Foundation } from '../../ground/foundation'
import { createLifetime } from '#core/events/lifetime'
import type { ActionRecord, BlueprintRecord } from '../../model/records'
import { SHOWS_TIMEZONE } from '../../model/setting-rows/choice-rows'
import { takeAhead, type Ahead } from './ahead'
import { createAtWork } from './at-work'
import { guidInAddress } from './blueprint-address'
import { blocksIn, isEdit } from './heard-edits'
import { getBlueprint, readClusterSettings, REMOVED } from './blueprint-record'
import { createCopies, type Copy } from './copy'
import { isBarred, loadErrorText } from './load-error'
import { createPreviewCanvas, PREVIEW } from './preview-canvas'
import { fetchActions, type Rows } from './fetch-actions'
import { getActions, lookAtCanvas } from './read-blocks'

type LoadingOptions = {
  drafts: Pick<
    Drafts,
    'drain' | 'isPending' | 'onRenamed' | 'putBackKept' | 'putBackTyped' | 'readBetweenWrites' | 'validation'
  > & {
    toldContributors: Pick<Drafts['toldContributors'], 'ask'>
    halfWires: Pick<Drafts['halfWires'], 'look'>
  }
  canvas: Pick<Canvas, 'canvasSettled' | 'focusAction' | 'view'>
} & Pick<
  Foundation,
  'blocks' | 'canEdit' | 'cluster' | 'coreVersion' | 'hub' | 'isReadOnly' | 'notify' | 'shapes' | 'state' | 'types'
>

/** How long the page waits for the cluster before it shows the blueprint as this device knows it. */
const PATIENCE_MS = 1500
/** Pause before the blocks are read again after an error of the cluster. */
const RETRY_MS = 5000
/** How long only the cluster is asked, before this device's copy is read too. */
const HEAD_START_MS = 300
/**
 * After a crash the cluster has more time: this device's copy lacks the operator's last edits, and who misses them does
 * them again. The copy is shown sooner only if the cluster can't be reached.
 */
const AFTER_CRASH_MS = 5000

/** The room that opens a blueprint, and reads it again after the connection was gone. */
export function createLoading(
  { drafts, canvas, ...options }: LoadingOptions,
  channels: Channels = { followChannel, untilHeard },
) {
  const { blocks, canEdit, cluster, coreVersion, hub, isReadOnly, notify, shapes, state, types } = options
  const lifetime = createLifetime()
  const host = ClusterRest.customHost
  const copies = createCopies({ ...options, host })
  /** Whether the saved blocks are shown, without drafts. The timeline allows no edits, but returns to the drafts. */
  const isProduction = () => state.production ?? (isReadOnly.value && !state.timelineMode)
  /** The current opening of the page. After every wait it is compared: the page may be gone, or have begun anew. */
  let visit: object | null = null
  let address = ''

  async function readRecord(guid: string, early: Ahead | null = null): Promise<BlueprintRecord> {
    const ask = () => getBlueprint(cluster, guid, isProduction())
    function again(error: unknown): Promise<BlueprintRecord> {
      if (!isNoAnswer(error)) throw error
      return ask()
    }
    const [blueprint, version] = await Promise.all([early ? early.record.catch(again) : ask(), coreVersion()])
    await types.refresh(version)
    if (version !== '?') noteVersion(version)
    void readClusterSettings(cluster, state)
    return blueprint
  }

  function noteVersion(version: number): void {
    if (state.currentCoreVersion === version) return
    state.currentCoreVersion = version
    shapes.refresh([...blocks.records.keys()])
  }

  /** The guid of the blueprint that is on its way, as far as this device knows it. */
  const coming = shallowRef('')
  let changes = 0
  /** Blocks that were removed while an answer was on its way, which may still contain them. */
  const gone = new Set<string>()
  function hear(broadcast: BroadcastMessage): void {
    if (!isEdit(broadcast)) return
    changes++
    for (const { guid, isGone } of blocksIn(broadcast)) gone[isGone ? 'add' : 'delete'](guid)
  }
  const followed = () => state.blueprint?._meta.guid ?? coming.value
  lifetime.own(channels.followChannel(() => followed() && updatesOf(followed()), { hear }))

  /** The canvas as it was when the question for the blocks left. */
  let canvasThen: ReturnType<typeof lookAtCanvas> | undefined
  /**
   * Asks for the blocks once changes are heard, so that none in between is missed. Edits wait for the answer from now on,
   * also while something else has to be known `before`.
   */
  function askForActions(guid: string, early: Ahead | null = null, before?: Promise<unknown>): Promise<Rows> {
    async function ask(): Promise<Rows> {
      await channels.untilHeard(updatesOf(guid))
      return fetchActions(cluster, guid, isProduction())
    }
    const heard = changes
    // Early answers came over HTTP, so a change may have overtaken them. Only the socket keeps the order.
    const check = (rows: Rows) => (changes === heard ? rows : ask())
    const rows = drafts.readBetweenWrites(async () => {
      await before
      canvasThen = lookAtCanvas(blocks, drafts.isPending)
      return early ? early.rows.then(check, ask) : ask()
    })
    // Edits wait for the blocks: after an error these are asked for again, without an answer by the next connection.
    rows.catch((error: unknown) => isNoAnswer(error) || tryLater())
    return rows
  }

  let cancelRetry = () => {}
  function tryLater(): void {
    cancelRetry()
    cancelRetry = lifetime.after(RETRY_MS, () => void (state.loadError || readAgain().catch(tryLater)))
  }

  /** Ends as soon as it is known that the cluster doesn't answer. */
  const untilAway = (): Promise<void> =>
    new Promise((resolve) => {
      if (ClusterSocket.state === 'closed') resolve()
      lifetime.follow(hub, 'connection:state', (connection) => void (connection === 'closed' && resolve()))
    })

  const atWork = createAtWork(host)
  let isAfterCrash = false

  /**
   * Reads this device's copy, unless the cluster answers quickly: a large copy keeps the page busy when it should draw.
   * There is a time limit, since a browser's database that doesn't answer must keep nobody from working.
   */
  async function readCopy(guid: string, answer: Promise<unknown>, away: Promise<void>): Promise<Copy | null> {
    const hasCrashed = await atWork.hasCrashed(guidInAddress(host, guid) || guid)
    const headStart = hasCrashed ? AFTER_CRASH_MS : HEAD_START_MS
    const isAway = away.then(() => 'away' as const)
    const first = await Promise.race([answer.then(Boolean, () => false), later(headStart, false), isAway])
    if (first === true) return null
    // Without the cluster there is nothing else to show, so the copy gets more time.
    return Promise.race([copies.read(guid), later(first === 'away' ? AFTER_CRASH_MS : PATIENCE_MS, null)])
  }

  async function readActions(guid: string, asked: Promise<Rows>): Promise<void> {
    const own = visit
    let haveEdits = () => {}
    const edits = new Promise<void>((resolve) => (haveEdits = resolve))
    const all = isAfterCrash
      ? asked.then((rows) => Promise.race([edits, later(AFTER_CRASH_MS, null)]).then(() => rows))
      : asked
    canvasThen = undefined
    const reading = getActions(
      guid,
      { ...options, isPending: drafts.isPending, isGone: (block) => gone.has(block), canvasThen: () => canvasThen },
      all,
    )
    const back = handled(drafts.putBackKept(() => (haveEdits(), reading)))
    const rows = await reading
    // The view is restored at once, or the first frame would draw another place.
    if (visit === own && state.isLoading) canvas.view.restore(state.blueprint!._meta.guid)
    void copies.keep(state.blueprint!, rows)
    // Edits that an earlier page left behind belong to the first picture. Most often there are none to wait for.
    await Promise.race([back, later(PATIENCE_MS, null)])
    if (visit !== own) return
    Object.assign(state, { isLoading: false, servingFromCache: false })
    void drafts.putBackTyped()
    drafts.toldContributors.ask()
    whenIdle(drafts.halfWires.look)
  }

  /** Asks for the blueprint and its blocks at once, so that both requests leave before any write that waits. */
  async function readNewest(guid: string, record = readRecord(guid), rows = askForActions(guid)): Promise<void> {
    const own = visit
    const take = (blueprint: BlueprintRecord) => void (visit === own && (state.blueprint = blueprint))
    await Promise.all([record.then(take), readActions(guid, rows)])
  }

  function paint({ actions }: Copy): void {
    state.servingFromCache = true
    // The version that was known last is taken until the cluster tells it: component blocks can be edited before that.
    noteVersion(state.currentCoreVersion || types.knownVersion())
    blocks.put(actions)
    canvas.view.restore(state.blueprint!._meta.guid)
    state.isLoading = false
  }

  const openPreview = createPreviewCanvas({ ...options, canvas }, lifetime)

  async function open(guid: string): Promise<void> {
    if (guid === PREVIEW) return openPreview()
    const own = (visit = {})
    const isHere = () => visit === own
    const away = untilAway()
    address = guid
    isBehind = false
    Object.assign(state, { isLoading: true, loadError: '', servingFromCache: false, isBegun: false })
    try {
      coming.value = guidInAddress(host, guid)
      const ahead = takeAhead(coming.value, isProduction())
      const record = handled(readRecord(guid, ahead))
      const early = coming.value ? { rows: handled(askForActions(coming.value, ahead)), changes } : undefined
      let copy = await readCopy(guid, Promise.all([record, early?.rows]), away)
      const first = await (copy
        ? Promise.race([orCopy(record, copy), later(PATIENCE_MS, copy.blueprint), away.then(() => copy!.blueprint)])
        : record)
      if (!isHere()) return
      state.blueprint = first
      copies.noteOpened(first._meta.guid)
      isAfterCrash = await atWork.hasCrashed(first._meta.guid)
      if (!isHere()) return
      // The early answer counts only if nothing was changed since: until now nobody took in what others change.
      const isWhole = early && first._meta.guid === coming.value && early.changes === changes
      const rows = isWhole ? early.rows : handled(askForActions(first._meta.guid))
      // The copy is looked for again by guid: the address may have named the blueprint by its short id.
      if (!early) copy ??= await readCopy(first._meta.guid, rows, away)
      if (!isHere()) return
      if (copy) paint(copy)
      // From here on the operator may edit.
      atWork.begin(first._meta.guid)
      const reading = readNewest(first._meta.guid, record, rows)
      await (copy ? reading.catch(keepCopy) : reading)
      if (!isHere()) return
      if (isBehind) void readAgain().catch(() => {})
      // Only the cluster can say that the blueprint is empty. An operator who has begun to work isn't asked for a name.
      if (!blocks.records.size && !state.isBegun && canEdit()) state.blueprintTitleModal = true
    } catch (error) {
      if (isHere()) Object.assign(state, { isLoading: false, loadError: loadErrorText(error) })
    }
  }

  /** Stays with this device's copy if the cluster gave no usable answer: the blocks are read again later. */
  function keepCopy(error: unknown): void {
    if (!visit || isBarred(error)) throw error
    if (!isNoAnswer(error))
      notify({ text: `The newest version could not be read. ${loadErrorText(error)}`, tone: 'red' })
  }

  /** Brings the canvas in line with the cluster. */
  async function readAgain(): Promise<void> {
    const guid = state.blueprint?._meta.guid
    // The timeline shows the blocks of another day. They are read again when it closes.
    if (!guid || !visit || state.timelineMode) return
    const record = readRecord(guid)
    const isRemoved = (error: unknown) => messageOf(error) === 'DOCUMENT_NOT_FOUND'
    // What is on the canvas stays then, and no edit waits for blocks that aren't read.
    const isThere = record.catch((error: unknown) => {
      throw isRemoved(error) ? new NoAnswerError() : error
    })
    handled(isThere)
    const rows = handled(askForActions(guid, null, isThere))
    try {
      await record
    } catch (error) {
      if (!isRemoved(error)) throw error
      return notify(REMOVED)
    }
    await readNewest(guid, record, rows)
  }

  /** Reads the blocks again, after all changes from here were sent. */
  async function refresh(): Promise<void> {
    await drafts.drain()
    await readAgain()
  }

  /** Keeps a copy of what was saved, for times without the cluster. */
  async function keepSaved(): Promise<void> {
    const { blueprint } = state
    if (blueprint) await copies.keep(blueprint, await fetchActions(cluster, blueprint._meta.guid, false))
  }
  lifetime.follow(hub, 'bp:save:completed', () => void keepSaved().catch(() => {}))

  /** Whether nothing has changed since the last copy: a page can be asked many times whether it may go. */
  let isCopied = false
  lifetime.own(blocks.onChange(() => void (isCopied = false)))
  /** Keeps a copy of the drafts, unless the cluster refuses a block: the operator may give that edit up. */
  function keepDrafted(keep = copies.keep): void {
    const { blueprint, isLoading } = state
    if (!visit || !blueprint || isLoading || isCopied || drafts.validation.held.size) return
    isCopied = true
    const waiting = [...blocks.records.keys()].filter(drafts.isPending)
    if (changes || waiting.length) void keep(blueprint, copyOf([...blocks.records.values()], waiting))
  }

  let isOffline = false
  /** Something was missed while the blueprint was on its way, so the blocks have to be read once more. */
  let isBehind = false
  /** Reads again after a lost connection: meanwhile no changes were sent, and none from elsewhere were heard. */
  async function catchUp(connection: string): Promise<void> {
    const wasOffline = isOffline
    isOffline = connection !== 'open'
    // Without a connection nobody hears which removed blocks come back, so they are forgotten.
    if (isOffline) return gone.clear()
    if (state.isLoading) return void (isBehind ||= wasOffline)
    // A failure needs no handling here: the next connection tries again.
    await (state.loadError ? open(address) : readAgain().catch(() => {}))
  }
  lifetime.follow(hub, 'connection:state', catchUp)

  /** Only the cluster knows which drafts are those of a renamed operator. */
  function readRenamed(): void {
    if (state.isLoading) isBehind = true
    else void readAgain().catch(() => {})
  }
  lifetime.own(drafts.onRenamed(readRenamed))

  function redraw(changedTypes: readonly string[]): void {
    const changed = new Set(changedTypes)
    shapes.refresh([...blocks.records.values()].flatMap(({ type, _meta }) => (changed.has(type) ? _meta.guid : [])))
  }
  lifetime.own(types.onChange(redraw))
  // The cluster may tell its timezone after the blocks were drawn.
  lifetime.own(
    watch(
      () => state.timezone,
      () => redraw([SHOWS_TIMEZONE]),
      { flush: 'sync' },
    ),
  )

  function storePosition(): void {
    if (visit && state.blueprint && !state.isLoading) canvas.view.storePosition(state.blueprint._meta.guid)
  }
  function leave(): void {
    storePosition()
    if (visit && state.blueprint) atWork.end(state.blueprint._meta.guid, !drafts.validation.held.size)
  }
  lifetime.listen(window, 'pagehide', leave)
  // `beforeunload`, since at `pagehide` the host process no longer listens.
  lifetime.listen(window, 'beforeunload', () => keepDrafted(copies.keepNow))
  lifetime.own(() => {
    leave()
    keepDrafted()
    visit = null
  })

  return { open, refresh, reload: () => open(address), dispose: lifetime.dispose }
}

export type Loading = ReturnType<typeof createLoading>

/**
 * The blocks as they are here, for a copy. Those with edits that the cluster lacks go without their hash, so that the
 * next visit takes the cluster's.
 */
function copyOf(blocks: readonly ActionRecord[], waiting: readonly string[]): Partial<ActionRecord>[] {
  const isWaiting = new Set(waiting)
  return blocks.map(cleanForWrite).map((block) => {
    const { update_hash: _, ...meta } = block._meta!
    return isWaiting.has(meta.guid) ? { ...block, _meta: meta } : block
  })
}

/** Keeps the browser from reporting a failure of a promise that is awaited only later. */
function handled<T>(promise: Promise<T>): Promise<T> {
  promise.catch(() => {})
  return promise
}

/** The blueprint's record from the cluster, or that of the copy if the cluster is in trouble. */
const orCopy = (record: Promise<BlueprintRecord>, { blueprint }: Copy): Promise<BlueprintRecord> =>
  record.catch((error: unknown) => {
    if (isBarred(error)) throw error
    return blueprint
  })

const later = <T>(ms: number, value: T): Promise<T> => new Promise((resolve) => setTimeout(resolve, ms, value))
