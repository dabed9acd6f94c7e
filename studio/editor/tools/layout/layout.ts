import { ClusterInfo } from '#core/cluster/cluster-info'
import { computed, defineAsyncComponent, h, shallowRef } from 'vue'
import type { Canvas } from '../../canvas/canvas'
import type { Drafts } from '../../edits/drafts/drafts'
import type { Foundation } from '../../ground/foundation'
import type { History } from '../../edits/history/history'
import type { Journal } from '../../edits/journal/journal'
import { takeBack } from '../../edits/journal/take-back'
import type { BlockChange } from '../../ground/blocks'
import { createLifetime } from '#core/events/lifetime'
import { blocksInFrame } from '../../model/frames'
import type { Remote } from '../../together/remote/remote'
import type { Wiring } from '../../canvas/wiring/wiring'
import { createGhosts, type GhostsOptions } from './ghosts'
import { layoutTarget, modeOf, type LayoutRequest } from './layout-request'
import { followPresses, type PressesOptions } from './presses'
import { isRemoved, type LayoutTarget } from './records'
import { createRuns } from './runs'
import { createUnwired } from './unwired'

export type LayoutOptions = Foundation & {
  canvas: GhostsOptions['canvas'] &
    PressesOptions['canvas'] & {
      scene: Pick<Canvas['scene'], 'blocksIn'>
      stage: Pick<Canvas['stage'], 'seenBox'>
    }
  drafts: Drafts
  journal: Journal
  history: Pick<History, 'undoRecent'>
  wiring: Pick<Wiring, 'removeActions'>
  remote: Pick<Remote, 'canvasFit' | 'showDraftBar'>
}

/** The share of the window's height that the bars at its lower edge take. */
const BARS = 0.2

const LayoutBar = defineAsyncComponent(() => import('./LayoutBar.vue'))
const LayoutCompareModal = defineAsyncComponent(() => import('./LayoutCompareModal.vue'))

/**
 * The room that lays out blocks. The cluster works out the places and keeps them as drafts. This room decides what is
 * laid out, and whether the operator sees a preview first.
 */
export function createLayout(options: LayoutOptions) {
  const { blocks, canvas, selection, canEdit, hub, panels, state: page, journal, history, remote } = options
  const lifetime = createLifetime()
  let isOpen = true
  const isComplete = () => page.blueprint && !page.isLoading && !page.servingFromCache
  const layoutAllowed = (): boolean => Boolean(isOpen && canEdit() && isComplete())

  const ghosts = createGhosts(options)
  /** Brings the moved blocks into view if none is visible: they may have gathered in a far corner. */
  function showMoved(guids: readonly string[]): void {
    const seen = new Set(canvas.scene.blocksIn(canvas.stage.seenBox()).map(({ guid }) => guid))
    if (guids.length && !guids.some((guid) => seen.has(guid))) void remote.canvasFit({ guids, padding: BARS })
  }
  const runs = createRuns({ ...options, ghosts, showMoved, layoutAllowed, clusterVersion: ClusterInfo.getVersion })
  const { state, closeLayoutBar, tidyBlueprint, keepLayoutPreview, compareLayout } = runs
  const { showUnwiredBlocks, deleteUnwiredBlocks } = createUnwired({ ...options, ...runs })

  const lastStep = shallowRef(journal.next('undo')?.id)
  function followSteps(): void {
    lastStep.value = journal.next('undo')?.id
    const step = state.layoutBar?.transactionId
    // The layout was undone, or reset with everything else: what the bar says is true no longer.
    if (step && (!lastStep.value || journal.next('redo')?.id === step)) closeLayoutBar()
  }
  lifetime.own(journal.onChange(followSteps))
  /** A reset by a colleague, or from another window, is no step here, and may leave nothing of the layout. */
  function followResets(changes: readonly BlockChange[]): void {
    const step = journal.next('undo')
    if (!step || state.layoutBar?.transactionId !== step.id || changes.every(({ after }) => after?.modified_user))
      return
    if (!takeBack(step.operations, blocks.records).blocks.length) closeLayoutBar()
  }
  lifetime.own(blocks.onChange(followResets))
  /** Whether undo would take back the layout. After any other step it wouldn't. */
  const layoutCanUndo = computed(() => Boolean(lastStep.value) && state.layoutBar?.transactionId === lastStep.value)

  function targetOf(request: LayoutRequest): LayoutTarget {
    const frame = blocks.records.get(String(request.frame))
    if (!frame) return layoutTarget(request, selection.activeActions)
    const inside = blocksInFrame(frame, blocks.records.values()).filter((block) => !isRemoved(block))
    return { mode: modeOf(request.mode), kind: 'frame', scope: inside.map(({ _meta }) => _meta.guid) }
  }

  function onLayoutRequest(request: LayoutRequest = {}): void {
    if (layoutAllowed()) void tidyBlueprint(targetOf(request))
  }

  function undoLayout(): void {
    if (layoutCanUndo.value) history.undoRecent()
    closeLayoutBar()
  }

  const cancelLayoutPreview = (): void => void (state.layoutPreview && closeLayoutBar())

  lifetime.follow(hub, 'bp:layout', onLayoutRequest)
  followPresses({ ...options, lifetime, cancelLayoutPreview, isBusy: () => state.layoutBusy })
  lifetime.own(() => void (isOpen = false))

  const events = {
    onUndo: undoLayout,
    onRetry: () => state.layoutBar && tidyBlueprint(state.layoutBar.target),
    onKeep: keepLayoutPreview,
    onCancel: closeLayoutBar,
    onCompare: compareLayout,
    onShowUnwired: showUnwiredBlocks,
    onDeleteUnwired: deleteUnwiredBlocks,
    onClose: closeLayoutBar,
  }
  panels.push(
    {
      component: () => {
        const { layoutBar: bar } = state
        return bar && h(LayoutBar, { bar, canUndo: layoutCanUndo.value, ...events })
      },
      shown: () => state.layoutBar,
    },
    {
      component: () => {
        const { layoutCompareImage: image } = state
        return image && h(LayoutCompareModal, { image, onClose: () => void (state.layoutCompareImage = null) })
      },
      shown: () => state.layoutCompareImage,
    },
  )
  remote.showDraftBar(() => !state.layoutBar && !page.timelineMode)

  return {
    layoutAllowed,
    closeLayoutBar,
    keepLayoutPreview,
    cancelLayoutPreview,
    /** Whether a preview is shown that keys can keep or cancel. */
    isPreviewing: (): boolean => state.layoutPreview !== null && !state.layoutCompareImage,
    isBusy: (): boolean => state.layoutBusy,
    marksOf: ghosts.marksOf,
    dispose: lifetime.dispose,
  }
}

export type Layout = ReturnType<typeof createLayout>
