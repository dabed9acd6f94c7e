import type { Canvas } from '../canvas/canvas'
import type { Drafts } from '../edits/drafts/drafts'
import type { Foundation } from '../ground/foundation'
import { createLifetime } from '#core/events/lifetime'
import { isFurtherPress } from '#core/keys-and-pointer/second-press'
import { removedType } from '../model/pins'
import type { ActionRecord } from '../model/records'
import type { Tap } from '../model/setting-lines'
import type { Pickers } from '../pickers/pickers'
import { recallPopup } from '../pickers/recall-popup'
import AddressBubbles from './AddressBubbles.vue'
import DropGhost from './body/DropGhost.vue'
import { createResizeFrame } from './frame/resize-frame'
import { createCommands } from './head/commands'
import { createKeyRecorder } from './head/key-recorder'

export type ControlsOptions = Pick<
  Foundation,
  'blocks' | 'types' | 'cluster' | 'hub' | 'notify' | 'canEdit' | 'mayEdit'
> & {
  drafts: Pick<Drafts, 'updateActions' | 'updateActionWithData'>
  canvas: Pick<Canvas, 'gestures' | 'layers'>
  popups: Pick<Pickers, 'table' | 'togglePopup'>
}

/** Commands and gestures of all blocks. They also work for blocks out of view, which have no component. */
export function createControls(options: ControlsOptions) {
  const { blocks, types, canEdit, mayEdit, drafts, canvas, popups } = options
  const lifetime = createLifetime()

  const recorder = createKeyRecorder(window, (guid, binding) => {
    const block = blocks.records.get(guid)
    if (block) drafts.updateActionWithData({ ...block, binding }, { description: 'Changed key binding' })
  })
  const { recordingKey, startRecordingKey, stopRecordingKey } = recorder
  lifetime.own(stopRecordingKey)
  lifetime.own(
    blocks.onChange((changes) => {
      if (changes.some(({ guid, after }) => !after && guid === recordingKey.value)) stopRecordingKey()
    }),
  )

  const commands = createCommands({
    ...options,
    startRecordingKey: (guid) => void (mayEdit() && startRecordingKey(guid)),
  })

  canvas.layers.push(AddressBubbles, DropGhost)
  canvas.gestures.unshift(createResizeFrame(options))

  return {
    recordingKey,
    /** The commands by name. Rooms above add theirs. */
    commands,

    /** Whether a tap can do something: the user may do it, and the studio has the command or popup. */
    canRun(tap: Tap | undefined): boolean {
      if (!tap) return false
      if ('command' in tap) return Object.hasOwn(commands, tap.command)
      return canEdit() && (!('popup' in tap) || Object.hasOwn(popups.table, tap.popup))
    },

    run(block: ActionRecord, tap: Tap, press?: MouseEvent): void {
      // A double click opens one window, and leaves open the popup that it has opened.
      const isFurther = press !== undefined && isFurtherPress(press)
      if ('command' in tap) return isFurther ? undefined : commands[tap.command]?.(block, tap.argument)
      if ('change' in tap) {
        const definition = types.types[block.type] ?? removedType(block)
        return void drafts.updateActions(tap.change({ block, definition, records: blocks.records }))
      }
      const { popup: type, payload } = tap
      const toggles = tap.toggles && !isFurther
      popups.togglePopup(block._meta.guid, { type, payload, open: toggles ? 'toggle' : true })
      if (!toggles) recallPopup(block._meta.guid, type)
    },
    dispose: lifetime.dispose,
  }
}

export type Controls = ReturnType<typeof createControls>
