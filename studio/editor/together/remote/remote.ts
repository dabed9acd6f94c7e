import { h, watch } from 'vue'
import type { Canvas } from '../../canvas/canvas'
import type { Drafts } from '../../edits/drafts/drafts'
import type { Foundation } from '../../ground/foundation'
import { createLifetime } from '#core/events/lifetime'
import { createAgentDrafts } from './agent-drafts'
import { createAssistantContext } from './assistant'
import { createCanvasCommands } from './canvas-commands'
import DraftBar from './DraftBar.vue'
import { openEmbedPreview } from './fit-preview'
import { createMarks } from '../../canvas/marks'

export type RemoteOptions = Foundation & { canvas: Canvas; drafts: Pick<Drafts, 'drain'> }

/** Outlines for painted blocks, in the colours that the style sheet has for these classes. */
const OUTLINES = {
  'canvas-selected': { color: 'rgb(160 120 250 / .8)' },
  'is-agent-draft': { color: '--cluster-accent', isDashed: true },
  'is-draft-lit': { color: '--cluster-accent' },
} as const

/** The room for those who work with the canvas from elsewhere: the host process, the Assistant and other agents. */
export function createRemote(options: RemoteOptions) {
  const { canvas, hub, panels, state } = options
  const lifetime = createLifetime()
  const marks = createMarks(OUTLINES, options)
  const commands = createCanvasCommands({ ...options, marks, lifetime })
  const { canvasFit, canvasSelect, canvasSelectedGuids } = commands

  const summarised = () => assistant.publishAssistantContext()
  const drafts = createAgentDrafts({ ...options, marks, lifetime, summarised })
  const assistant = createAssistantContext({ ...options, ...commands, ...drafts, lifetime })
  const { draftBar, agentDrafts, lightAgentDraft, closeDraftBar } = drafts

  function showAgentDraft(): void {
    const guids = agentDrafts()
    if (guids.length) void canvasFit({ guids, maxScale: 1 })
  }
  lifetime.follow(hub, 'assistant:show-draft', showAgentDraft)
  lifetime.follow(hub, 'assistant:light-draft', lightAgentDraft)

  // The blocks that an agent has pointed out stay marked until the operator's next press.
  canvas.gestures.unshift(({ event }) => {
    if (canvasSelectedGuids.value.length && !event.ctrlKey && event.button !== 1) void canvasSelect()
    return null
  })

  const stopWaiting = watch(
    () => state.embedPreview && !state.isLoading && !state.loadError,
    (isShown) => {
      if (!isShown) return
      stopWaiting()
      openEmbedPreview(() => void canvasFit({ guids: agentDrafts(), maxScale: 1 }), lifetime)
    },
  )
  lifetime.own(stopWaiting)

  const events = { onShow: showAgentDraft, onLight: lightAgentDraft, onClose: closeDraftBar }
  return {
    canvasFit,
    canvasSelectedGuids,
    assistantDockOpen: assistant.assistantDockOpen,
    /** Classes for a block's element. */
    marksOf: (guid: string) => ({ ...marks.marksOf(guid), ...drafts.playedBy(guid) }),
    /** Shows the bar for drafts. Other bars have the same place, so the caller tells when that is free. */
    showDraftBar: (isFree: () => boolean): void =>
      void panels.push({
        component: () => draftBar.value && h(DraftBar, { bar: draftBar.value, ...events }),
        shown: () => draftBar.value && !assistant.assistantDockOpen.value && isFree(),
      }),
    dispose: lifetime.dispose,
  }
}

export type Remote = ReturnType<typeof createRemote>
