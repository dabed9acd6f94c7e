import { ClusterRest } from '#core/cluster/cluster-rest'
import type { AgentDraftSummary, CanvasContext } from '#core/events/canvas-context'
import { panelWidth } from '#core/window/room'
import { isObject } from '#libs/values'
import { shallowRef, watch } from 'vue'
import type { Drafts } from '../../edits/drafts/drafts'
import type { Foundation } from '../../ground/foundation'
import type { Lifetime } from '#core/events/lifetime'
import type { CanvasCommands } from './canvas-commands'

export interface AssistantOptions extends Pick<Foundation, 'hub' | 'selection' | 'state'> {
  canvasSelectedGuids: CanvasCommands['canvasSelectedGuids']
  drafts: Pick<Drafts, 'drain'>
  agentDraftSummary(): AgentDraftSummary | null
  lifetime: Lifetime
}

const SELECTION_CAP = 50

/** Tells the Assistant's dock about the canvas, and keeps this page's writes from replacing the Assistant's. */
export function createAssistantContext(options: AssistantOptions) {
  const { hub, selection, state, canvasSelectedGuids, drafts, agentDraftSummary, lifetime } = options
  const assistantDockOpen = shallowRef(panelWidth() > 0)
  const blueprint = () => (state.is_canvas ? undefined : state.blueprint)

  function publishAssistantContext(): void {
    const { _meta, short_id: shortId, title } = blueprint() ?? {}
    if (!_meta) return
    const context: CanvasContext = {
      host: ClusterRest.customHost.toLowerCase(),
      blueprint: _meta.guid,
      shortId,
      blueprintTitle: title || 'This flow',
      selection: [...new Set([...selection.activeActions, ...canvasSelectedGuids.value])].slice(0, SELECTION_CAP),
      draft: agentDraftSummary(),
    }
    hub.emit('assistant:canvas-context', context)
  }

  /** Sends all edits before the Assistant writes: a later write from here would put the older state back. */
  function flushForAssistant(request: unknown): void {
    const guid = blueprint()?._meta.guid
    if (guid && isObject(request) && request.blueprint === guid && typeof request.wait === 'function')
      request.wait(drafts.drain())
  }

  lifetime.own(() => hub.emit('assistant:canvas-context', null))
  lifetime.follow(hub, 'assistant:request-context', publishAssistantContext)
  lifetime.follow(hub, 'assistant:canvas-flush', flushForAssistant)
  lifetime.follow(hub, 'assistant:dock', (isDocked) => void (assistantDockOpen.value = isDocked))
  lifetime.own(
    watch(() => [state.blueprint, canvasSelectedGuids.value, ...selection.activeActions], publishAssistantContext),
  )

  return { assistantDockOpen, publishAssistantContext }
}
