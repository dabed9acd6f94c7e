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
  /** "?" when the cluster doesn't say. */
  coreVersion(): Promise<number | '?'>
  embedPreview: boolean
  /** What runs in production is to be seen, not the drafts. */
  production?: boolean
  textWidth?: TextWidth
}

/** A header, a dialog, a bar: whatever the page shows besides its canvas. */
export interface Panel {
  readonly component: Component
  readonly shown: () => unknown
}

/** What every room stands on. A room names in its own options which of this it uses. */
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

  // The only selected block shows more pins.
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
    /** Stays the same when the user is renamed. */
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
    /** Rooms add theirs. */
    panels: shallowReactive<Panel[]>([]),
    /** Also where nothing can be changed now. */
    isEditor,
    canSave: (): boolean => !isReadOnly.value && auth.hasAccessTo('setting_save_blueprints'),

    /** Asked once by every command that changes blocks, never by a mere press. Says why when it answers no. */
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
