import { computed, shallowReactive } from 'vue'
import type { BlueprintRecord } from '../model/records'

/** The state that the whole page needs. What only one manager needs stays with that manager. */
export function createState(embedPreview: boolean, production?: boolean) {
  const state = shallowReactive({
    blueprint: null as BlueprintRecord | null,
    isLoading: true,
    /** The reason why the blueprint can't be shown. */
    loadError: '',
    /** Whether the operator has removed the blueprint. Leaving the page can lose nothing then. */
    isRemoved: false,
    /** Whether somebody else has removed it, and the operator was told. */
    isGone: false,
    /** Whether a request is running that switches the blueprint on or off. */
    isSwitching: false,
    /** Whether the canvas shows this device's copy. */
    servingFromCache: false,
    embedPreview,
    /** Whether the saved blocks that run in production are shown, without drafts. Unsaid, only a preview does so. */
    production,
    /** Whether the page is a bare canvas without a blueprint, for pictures of blocks. */
    is_canvas: false,
    timelineMode: false,
    /** The timeline shows an earlier save, without today's drafts. */
    isPast: false,
    currentCoreVersion: 0,
    timezone: 'UTC',
    /** The types of blocks that can start a blueprint. Only one with such a block can be switched on. */
    buttonActivationEvents: [] as readonly string[],
    blueprintTitleModal: false,
    /** Whether the operator has begun to add a block since the blueprint was opened. */
    isBegun: false,
    openTagsModalActive: false,
    removeModalActive: false,
    /** Distance of the grid on which blocks stand: 32, or 1 without snapping. */
    grid_size: 32,
    showUrlTooltip: true,
    /** Whether blocks show the beginning of their guids. */
    guidDebug: false,
  })
  const isReadOnly = computed(() => state.timelineMode || state.embedPreview || state.production || state.is_canvas)
  return { state, isReadOnly }
}

export type EditorState = ReturnType<typeof createState>['state']
