import { Logger } from '#core/events/logger'
import { keyboardHeld } from '#core/window/desktop'
import { Utils } from '#core/utils'
import { computed, defineAsyncComponent, h, nextTick, shallowRef } from 'vue'
import type { Drafts } from '../../edits/drafts/drafts'
import type { Journal } from '../../edits/journal/journal'
import type { Foundation } from '../../ground/foundation'
import type { Layout } from '../layout/layout'
import { createLifetime } from '#core/events/lifetime'
import type { Loading } from '../../canvas/loading/loading'
import type { ActionRecord } from '../../model/records'
import { blocksBefore } from './past'
import { describeSave, readSaves, type TimelineEntry } from './saves'

export type TimelineOptions = Pick<
  Foundation,
  'blocks' | 'cluster' | 'components' | 'hub' | 'isReadOnly' | 'notify' | 'panels' | 'state'
> & {
  drafts: Pick<Drafts, 'drain' | 'hasUnsent' | 'takePutOff'>
  journal: Pick<Journal, 'savePoint'>
  layout: Pick<Layout, 'closeLayoutBar'>
  loading: Pick<Loading, 'refresh'>
}

const MOST = 500
const STEP_MS = 1000
/** Seconds for which a notice is shown. */
const SHOWN_S = 4

const TimelineHeader = defineAsyncComponent(() => import('./TimelineHeader.vue'))
const TimelineControls = defineAsyncComponent(() => import('./TimelineControls.vue'))
const log = new Logger('BlueprintView')

/** Shows the blueprint on the canvas as it was after each of its saves. */
export function createTimeline({ blocks, cluster, hub, isReadOnly, panels, state, ...options }: TimelineOptions) {
  const { components, drafts, journal, layout, loading, notify } = options
  const { savePoint } = journal
  const lifetime = createLifetime()
  const timelineRevisions = shallowRef<readonly TimelineEntry[]>([])
  const timelineCurrentIndex = shallowRef(0)
  const timelineIsPlaying = shallowRef(false)
  const current = computed(() => timelineRevisions.value[timelineCurrentIndex.value])

  /** The present blocks, while the canvas shows the past. What others do to them comes when the timeline closes. */
  let today: ReadonlyMap<string, ActionRecord> = new Map()
  /** The newest opening, until it is done or given up. */
  let opening: object | undefined
  let hasTyped = false
  let timer: ReturnType<typeof setInterval> | undefined
  /** Who had the keyboard before the timeline was there. */
  let opener: HTMLElement | null = null

  function show(records: readonly ActionRecord[]): void {
    // The save point takes every block without a draft for the saved one, also those of the past.
    const saved = records.flatMap(({ _meta }) => savePoint.savedCopy(_meta.guid) ?? [])
    blocks.put(records)
    for (const block of saved) savePoint.put(block)
  }

  async function readTimeline(guid: string, own: object): Promise<void> {
    const must = [{ term: { 'blueprint_guid.keyword': { value: guid } } }, { exists: { field: 'revisions' } }]
    // The newest saves are asked for, since the past is worked out backwards from today.
    const body = { limit: MOST, bool: { must }, sort: { '_meta.created': 'desc' } }
    const answer = await cluster.request('POST', 'blueprintchanges/search', { body })
    if (!Array.isArray(answer) || !answer.length)
      return notify({ text: 'No revision history found for this blueprint', tone: 'yellow', seconds: SHOWN_S })
    const saves = readSaves(answer, (error) => log.warn('Failed to parse revision operations:', error))
    if (!saves.length) return notify({ text: 'No revision data found in history', tone: 'yellow', seconds: SHOWN_S })

    // All edits have to be sent first: writes take their blocks from the canvas, which is about to show the past.
    do {
      if (!(await drafts.drain())) throw new Error('The last changes could not be sent')
    } while (drafts.hasUnsent())
    if (opening !== own || isReadOnly.value) return
    // The saves were long in coming. A text that is typed by now would have no block any more.
    if (hasTyped && document.activeElement?.matches('[bp-action-guid] :is(input, textarea, [contenteditable])'))
      return notify({ text: 'Leave the text that you type, then open the timeline again.', tone: 'yellow' })
    layout.closeLayoutBar()
    today = new Map(blocks.records)
    timelineRevisions.value = saves
    timelineCurrentIndex.value = saves.length - 1
    opener = document.activeElement as HTMLElement | null
    state.timelineMode = true
  }

  async function openTimeline(): Promise<void> {
    const guid = state.blueprint?._meta.guid
    if (!guid || opening || isReadOnly.value) return
    const own = (opening = {})
    hasTyped = false
    try {
      await readTimeline(guid, own)
    } catch (error) {
      log.error('Failed to load timeline revisions:', error)
      notify({ text: 'Failed to load revision history', tone: 'red', seconds: SHOWN_S })
    }
    if (opening === own) opening = undefined
  }

  function pause(): void {
    clearInterval(timer)
    timelineIsPlaying.value = false
  }

  async function closeTimeline(): Promise<void> {
    if (!state.timelineMode) return
    pause()
    // The present blocks come back, including changes that the cluster refused, which exist only here.
    show([...today.values()])
    Object.assign(state, { timelineMode: false, isPast: false })
    timelineRevisions.value = []
    timelineCurrentIndex.value = 0
    void nextTick(() => document.activeElement === document.body && opener?.focus())
    await drafts.takePutOff()
    // The blocks are read again for those changes that a lost connection missed.
    await loading.refresh().catch((error) => log.warn('Could not read the blocks again:', error))
  }

  function timelineSeek(index: number): void {
    if (!timelineRevisions.value[index]) return
    timelineCurrentIndex.value = index
    state.isPast = index < timelineRevisions.value.length - 1
    const past = blocksBefore(timelineRevisions.value.slice(index + 1), today, savePoint.savedCopy)
    show(past.map((block) => components.rebuilt(block, today.get(block._meta.guid))))
  }
  const timelinePrevious = (): void => timelineSeek(timelineCurrentIndex.value - 1)
  const timelineNext = (): void => timelineSeek(timelineCurrentIndex.value + 1)

  function timelineTogglePlay(): void {
    if (timelineIsPlaying.value) return pause()
    timelineIsPlaying.value = true
    timer = setInterval(() => {
      if (timelineCurrentIndex.value < timelineRevisions.value.length - 1) timelineNext()
      else pause()
    }, STEP_MS)
  }

  lifetime.listen(window, 'input', () => void (hasTyped = true), { capture: true })

  /** Closes the timeline on Escape, before the canvas gets the key. Whatever lies above or beside has it first. */
  function keydown(event: KeyboardEvent): void {
    const isOthers = event.target instanceof Element && event.target.closest('[aria-modal="true"], .explorer')
    if (event.key !== 'Escape' || keyboardHeld() || isOthers) return
    opening = undefined
    if (!state.timelineMode) return
    event.preventDefault()
    event.stopImmediatePropagation()
    void closeTimeline()
  }
  lifetime.listen(window, 'keydown', keydown, { capture: true })
  lifetime.follow(hub, 'bp:timeline:open', openTimeline)
  lifetime.own(() => {
    opening = undefined
    pause()
  })

  const header = () => h(TimelineHeader, { currentRevision: current.value, onClose: closeTimeline })
  const controls = () =>
    h(TimelineControls, {
      currentIndex: timelineCurrentIndex.value,
      totalRevisions: timelineRevisions.value.length,
      isPlaying: timelineIsPlaying.value,
      currentDescription: describeSave(current.value),
      createdBy: current.value && Utils.getCreatedByName(current.value),
      onPrevious: timelinePrevious,
      onNext: timelineNext,
      onTogglePlay: timelineTogglePlay,
      onSeek: timelineSeek,
    })
  for (const component of [header, controls]) panels.push({ component, shown: () => state.timelineMode })

  return {
    timelineRevisions,
    timelineCurrentIndex,
    timelineIsPlaying,
    openTimeline,
    closeTimeline,
    timelinePrevious,
    timelineNext,
    timelineSeek,
    timelineTogglePlay,
    dispose: lifetime.dispose,
  }
}

export type Timeline = ReturnType<typeof createTimeline>
