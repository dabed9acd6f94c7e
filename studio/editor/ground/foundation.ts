import type { AuthClient } from '#core/session/auth'
import type { Eventhub } from '#core/events/eventhub'
import { createNotify } from '#core/notices/notify'
import { shallowReactive, type Component } from 'vue'
import { createBlocks } from './blocks'
import { createComponents } from './component-blocks/components'
import { createSelection } from './selection'
import { createTextWidth } from './text-width'
import type { Cluster } from './cluster'
import type { TypeColors } from '#core/blueprints/block-colors'
import { createHelpTexts } from './help-texts'
import type { TextWidth } from '../model/block-shape'
import { createPeople } from './people'
import { createShapes } from './shapes'
import { createState } from './state'
import { createActionTypes } from './types/action-types'

export interface EditorOptions {
  cluster: Cluster
  hub: Pick<Eventhub, 'emit' | 'on' | 'off'>
  auth: Pick<AuthClient, 'user' | 'idOf' | 'hasAccessTo'>
  colors(): TypeColors
  /** The cluster's version; "?" if it doesn't tell. */
  coreVersion(): Promise<number | '?'>
  embedPreview: boolean
  /** Whether the saved blocks that run in production are shown, without drafts. Unsaid, only a preview does so. */
  production?: boolean
  textWidth?: TextWidth
}

/** A part of the page around the canvas, such as a header, a dialog or a bar. */
export interface Panel {
  readonly component: Component
  readonly shown: () => unknown
}

/** The parts that all rooms use. Each room names in its own options which of them it needs. */
export function createFoundation(options: EditorOptions) {
  const { cluster, hub, auth, colors, coreVersion, embedPreview, production, textWidth = createTextWidth() } = options
  const { state, isReadOnly } = createState(embedPreview, production)
  const username = (): string => auth.user?.username || '_'
  const isEditor = (): boolean => auth.hasAccessTo('setting_edit_blueprints')
  const canEdit = (): boolean => !isReadOnly.value && isEditor()
  const notify = createNotify(hub)

  const help = createHelpTexts(localStorage)
  const people = createPeople()
  const types = createActionTypes(cluster)
  const blocks = createBlocks()
  const selection = createSelection()
  const components = createComponents({ blocks, types, state })
  const shapes = createShapes({
    blocks,
    typeOf: (type) => types.types[type],
    textWidth,
    coreVersion: () => state.currentCoreVersion,
    timezone: () => state.timezone,
    isAlone: selection.isAlone,
  })

  // Refreshes blocks when the selection changes: a block that is selected alone shows more pins.
  let alone = ''
  selection.onChange(() => {
    const [only = ''] = selection.activeActions.size === 1 ? selection.activeActions : []
    if (only !== alone) shapes.refresh([alone, only])
    alone = only
  })

  return {
    cluster,
    hub,
    colors,
    coreVersion,
    state,
    isReadOnly,
    username,
    /** The user's id, which stays the same when the user is renamed. */
    userId: (): string => auth.idOf(auth.user),
    canEdit,
    notify,
    people,
    types,
    blocks,
    components,
    selection,
    shapes,
    ...help,
    /** Parts of the page around the canvas. Rooms add theirs. */
    panels: shallowReactive<Panel[]>([]),
    /** Whether the user may edit blueprints at all, even if this view allows no changes now. */
    isEditor,
    canSave: (): boolean => !isReadOnly.value && auth.hasAccessTo('setting_save_blueprints'),

    /** Whether the blueprint may be changed. If not, the operator is told, so each command asks this only once. */
    mayEdit(): boolean {
      if (!canEdit()) notify({ text: 'You may not change this blueprint.', tone: 'yellow' })
      return canEdit()
    },
    dispose(): void {
      help.removeHelpText()
      shapes.dispose()
      types.dispose()
    },
  }
}

export type Foundation = ReturnType<typeof createFoundation>
