import { tellPreviewFailed } from '#core/blueprints/embed-preview'
import { onFirst } from '#core/dialogs/late-dialog'
import { defineAsyncComponent, h, watch } from 'vue'
import type { Canvas } from '../canvas/canvas'
import type { Foundation } from '../ground/foundation'
import { createLifetime } from '#core/events/lifetime'
import type { Loading } from '../canvas/loading/loading'
import type { Pickers } from '../pickers/pickers'
import { createCopyLink, type CopyLinkOptions } from './header/copy-link'
import LoadFailure from './LoadFailure.vue'
import LoadingOverlay from './LoadingOverlay.vue'
import { createPerformanceTip } from './performance-tip'
import PinTooltip from './PinTooltip.vue'

type PanelsOptions = Pick<Foundation, 'panels' | 'state' | 'isReadOnly' | 'helptext' | 'helpAt' | 'hub'> &
  CopyLinkOptions & {
    canvas: Pick<Canvas, 'layers'>
    loading: Pick<Loading, 'reload'>
    popups: Pick<Pickers, 'isChoosing'>
  }

const HelpText = defineAsyncComponent(() => import('./HelpText.vue'))

/** The room of the bars, dialogs and notices around the canvas. */
export function createPanels(options: PanelsOptions) {
  const { panels, state, isReadOnly, helptext, helpAt, hub, canvas, loading, popups } = options
  const lifetime = createLifetime()
  // Heard here and not in the header: the application's menu asks for the link too, whichever header is shown.
  lifetime.follow(hub, 'bp:copy-link', createCopyLink(options))
  canvas.layers.push(PinTooltip, () => helptext.value && helpAt.value && h(HelpText))
  createPerformanceTip({ panels, state })
  lifetime.own(
    watch(
      () => state.loadError && state.embedPreview,
      (hasFailed) => hasFailed && tellPreviewFailed(),
    ),
  )
  panels.push(
    { component: LoadingOverlay, shown: () => state.isLoading },
    {
      component: () =>
        h(LoadFailure, { title: "This blueprint can't be shown", reason: state.loadError, onAgain: loading.reload }),
      shown: () => state.loadError && !state.embedPreview,
    },
    { component: defineAsyncComponent(() => import('./OfflineBanner.vue')), shown: () => state.servingFromCache },
    { component: HelpText, shown: () => helptext.value && !helpAt.value && !popups.isChoosing() },
    {
      component: onFirst('bp:deactivate-modal', () => import('./deactivate/DeactivateModal.vue'), { hub }),
      shown: () => !isReadOnly.value,
    },
    {
      component: defineAsyncComponent(() => import('./remove/RemoveBlueprintModal.vue')),
      shown: () => state.removeModalActive && state.blueprint && !isReadOnly.value,
    },
    {
      component: defineAsyncComponent(() => import('./tags/AddTagsModal.vue')),
      shown: () => state.openTagsModalActive && state.blueprint && !isReadOnly.value,
    },
    {
      component: onFirst('bp:historymodal', () => import('./block-history/BlockHistory.vue'), { hub }),
      shown: () => true,
    },
    {
      component: defineAsyncComponent(() => import('./title/TitleModal.vue')),
      shown: () => state.blueprintTitleModal && !isReadOnly.value,
    },
  )
  return { dispose: lifetime.dispose }
}
