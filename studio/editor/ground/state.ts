import { computed, shallowReactive } from 'vue'
import type { BlueprintRecord } from '../model/records'

/** What the whole page needs to know about itself. What only one manager knows stays with that manager. */
export function createState(embedPreview: boolean, production = false) {
  const state = shallowReactive({
    blueprint: null as BlueprintRecord | null,
    isLoading: true,
    /** Why the blueprint can't be shown. */
    loadError: '',
    /** The cluster has it no more, so nobody can lose anything by leaving. */
    isRemoved: false,
    /** Somebody else removed it, and the operator was told. */
    isGone: false,
    /** The cluster is asked to switch it on or off. */
    isSwitching: false,
    /** The canvas shows the copy that this device kept. */
    servingFromCache: false,
    embedPreview,
    /** What runs in production is shown, without anybody's drafts. */
    production,
    /** A bare canvas without a blueprint, for pictures of blocks. */
    is_canvas: false,
    timelineMode: false,
    currentCoreVersion: 0,
    timezone: 'UTC',
    /** The block types that can start a blueprint; only one with such a block can be switched on. */
    buttonActivationEvents: [] as readonly string[],
    blueprintTitleModal: false,
    /** The operator has begun to add a block since the blueprint was opened. */
    isBegun: false,
    openTagsModalActive: false,
    removeModalActive: false,
    /** Blocks stand on multiples of it: 32, or 1 without snapping. */
    grid_size: 32,
    showUrlTooltip: true,
    /** Blocks show the beginning of their guids. */
    guidDebug: false,
  })
  const isReadOnly = computed(() => state.timelineMode || state.embedPreview || state.production || state.is_canvas)
  return { state, isReadOnly }
}

export type EditorState = ReturnType<typeof createState>['state']
