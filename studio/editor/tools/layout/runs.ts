import { Logger } from '#core/events/logger'
import { isAgentAuthor } from '#libs/agent-drafts'
import { isObject } from '#libs/values'
import { shallowReactive } from 'vue'
import type { Drafts } from '../../edits/drafts/drafts'
import type { Foundation } from '../../ground/foundation'
import type { Journal } from '../../edits/journal/journal'
import { createAskCluster, logLayoutDiagnostics, type AskOptions } from './ask-cluster'
import type { Ghosts } from './ghosts'
import type { LayoutSizes } from './layout-request'
import { frameFromLayout, layoutCompareImageUrl, readLayoutResult } from './layout-result'
import * as texts from './layout-texts'
import { isMissingEndpoint } from '../../ground/refusal-code'
import { isRemoved, type LayoutBarRecord, type LayoutResult, type LayoutTarget } from './records'

export type RunsOptions = AskOptions &
  Pick<Foundation, 'selection'> & {
    journal: Pick<Journal, 'next' | 'record'>
    drafts: Pick<Drafts, 'bulkUpdateAction' | 'signed'>
    ghosts: Pick<Ghosts, 'show' | 'clear'>
    /** Brings the laid out blocks into view if none of them is visible. */
    showMoved(guids: readonly string[]): void
    /** Whether a layout is allowed now. Asked again after every wait, since that may have changed. */
    layoutAllowed(): boolean
    clusterVersion(): Promise<string | null>
  }

interface Preview {
  readonly target: LayoutTarget
  readonly sizes: LayoutSizes
}

type Noted = ReturnType<ReturnType<typeof createAskCluster>['noteBlocks']>

const PLAIN = { notes: [], retry: false, transactionId: null, unwired: null } as const

const log = new Logger('BlueprintView')

/** Runs one layout at a time, from the request to the step that can be undone. */
export function createRuns(options: RunsOptions) {
  const { blocks, selection, state: page, journal, drafts, ghosts, showMoved, layoutAllowed, clusterVersion } = options
  const { flushPendingWrites, measureLayoutSizes, noteBlocks, requestLayout } = createAskCluster(options)
  const state = shallowReactive({
    layoutBusy: false,
    layoutBar: null as LayoutBarRecord | null,
    layoutPreview: null as Preview | null,
    /** The address of the picture that compares the canvas before and after. */
    layoutCompareImage: null as string | null,
  })

  const setBar = (bar: Pick<LayoutBarRecord, 'state' | 'target' | 'headline'> & Partial<LayoutBarRecord>): void =>
    void (state.layoutBar = { ...PLAIN, ...bar })

  function dropPreview(): void {
    state.layoutPreview = null
    ghosts.clear()
  }

  /** Closes the bar, and with it the preview. */
  function closeLayoutBar(): void {
    dropPreview()
    state.layoutBar = null
  }

  async function whileBusy(target: LayoutTarget, work: () => Promise<void>): Promise<void> {
    state.layoutBusy = true
    await work().catch((error) => showLayoutError(target, error))
    state.layoutBusy = false
  }

  async function showLayoutError(target: LayoutTarget, error: unknown): Promise<void> {
    dropPreview()
    if (isMissingEndpoint(error)) {
      const version = await clusterVersion().catch(() => null)
      return setBar({ state: 'error', target, headline: texts.missingLayoutText(version) })
    }
    log.warn('Layout failed', error)
    setBar({ state: 'error', target, headline: texts.layoutErrorText(error, target.mode), retry: true })
  }

  function showLayoutResult(
    target: LayoutTarget,
    result: LayoutResult,
    transactionId: string | null = null,
    frames: readonly string[] = [],
  ): void {
    const { headline, notes, retry, unwired: text } = texts.layoutSummary(result, target.mode)
    const unwired = text ? { text, guids: result.unwired, frames } : null
    setBar({ state: 'result', target, headline, notes, retry, transactionId, unwired })
  }

  function showLayoutPreview(preview: Preview, reply: unknown): void {
    const { target } = preview
    const result = readLayoutResult(reply, blocks.records)
    logLayoutDiagnostics(result)
    if (!result.moves.length && !result.newFrames.length) return showLayoutResult(target, result)
    ghosts.show(result.moves)
    showMoved(result.moves.map(({ guid }) => guid))
    state.layoutPreview = preview
    const { unwired } = texts.layoutSummary(result, target.mode)
    const headline = texts.previewHeadline(result, target.mode)
    setBar({ state: 'preview', target, headline, notes: unwired ? [unwired] : [] })
  }

  /** Shows the new places, and records them as a step to undo. The cluster has stored them already. */
  function applyLayoutResult(target: LayoutTarget, reply: unknown, { records, isChanged }: Noted): void {
    const result = readLayoutResult(reply, records)
    logLayoutDiagnostics(result)
    if (!layoutAllowed()) {
      const headline = texts.layoutErrorText(new Error('LAYOUT_STAGED_UNSEEN'), target.mode)
      return setBar({ state: 'error', target, headline })
    }
    const frames = result.newFrames.flatMap((entry) => frameFromLayout(entry, page.blueprint!._meta.guid) ?? [])
    const moved = result.moves.flatMap(({ guid, before, after }) => {
      const block = blocks.records.get(guid)
      if (!block || isRemoved(block)) return []
      const place = { ...block, ...after }
      // A draft of an agent remains the agent's.
      const isAgents = isAgentAuthor(block.modified_user)
      return { before: { ...block, ...before }, after: isAgents ? place : drafts.signed(place) }
    })
    blocks.put([...moved.map(({ after }) => after), ...frames.filter(({ _meta }) => !blocks.records.has(_meta.guid))])
    drafts.bulkUpdateAction(moved.map(({ after }) => after._meta.guid).filter(isChanged))

    const last = journal.next('undo')?.id
    const added = frames.map((after) => ({ kind: 'create' as const, before: { ...after, is_removed: true }, after }))
    const description = texts.stepText(target.mode, moved.length)
    journal.record({ kind: 'move', description, changes: [...moved, ...added] })
    const step = journal.next('undo')?.id ?? null
    showLayoutResult(
      target,
      result,
      step === last ? null : step,
      frames.map(({ _meta }) => _meta.guid),
    )
  }

  async function stage(target: LayoutTarget, sizes: LayoutSizes): Promise<void> {
    const noted = noteBlocks()
    const reply = await requestLayout(target, sizes)
    dropPreview()
    applyLayoutResult(target, reply, noted)
  }

  async function tidyBlueprint(target: LayoutTarget): Promise<void> {
    if (state.layoutBusy || !layoutAllowed()) return
    if (target.kind !== 'blueprint' && !target.scope.length) return log.warn('Layout: nothing in scope, not sending')
    dropPreview()
    setBar({ state: 'busy', target, headline: texts.busyText(target.mode) })
    await whileBusy(target, async () => {
      selection.select([])
      await flushPendingWrites()
      if (!layoutAllowed()) return closeLayoutBar()
      const sizes = measureLayoutSizes()
      if (target.kind !== 'blueprint' && target.mode === 'tidy') {
        await stage(target, sizes)
        return showMoved(target.scope)
      }
      const reply = await requestLayout(target, sizes, { dryRun: true })
      if (layoutAllowed()) showLayoutPreview({ target, sizes }, reply)
      else closeLayoutBar()
    })
  }

  async function keepLayoutPreview(): Promise<void> {
    const { layoutPreview: preview, layoutBusy, layoutBar } = state
    if (!preview || layoutBusy) return
    if (!layoutAllowed()) return closeLayoutBar()
    const { target, sizes } = preview
    if (layoutBar) setBar({ ...layoutBar, state: 'busy', headline: 'Staging…' })
    await whileBusy(target, async () => {
      await flushPendingWrites()
      if (state.layoutPreview === preview && layoutAllowed()) await stage(target, sizes)
      else closeLayoutBar()
    })
  }

  /** Shows a picture that compares the canvas before and after. Without one the preview stays as it is. */
  async function compareLayout(): Promise<void> {
    const { layoutPreview: preview, layoutBusy } = state
    if (!preview || layoutBusy) return
    state.layoutBusy = true
    try {
      const reply = await requestLayout(preview.target, preview.sizes, { dryRun: true, compare: true })
      const image = layoutCompareImageUrl(isObject(reply) ? reply.render : null)
      if (!image) log.warn('Layout: the compare render came back empty')
      if (state.layoutPreview === preview) state.layoutCompareImage = image
    } catch (error) {
      log.warn('Layout: the compare render failed', error)
    }
    state.layoutBusy = false
  }

  return { state, setBar, closeLayoutBar, tidyBlueprint, keepLayoutPreview, compareLayout }
}

export type Runs = ReturnType<typeof createRuns>
