import { createControls } from './block/controls'
import { createBlockTools } from './page/block-tools/block-tools'
import { createCanvas } from './canvas/canvas'
import { createDrafts } from './edits/drafts/drafts'
import { createFoundation, type EditorOptions } from './ground/foundation'
import { createFunctions } from './edits/functions/functions'
import { createHistory } from './edits/history/history'
import { createJournal } from './edits/journal/journal'
import { createLayout } from './tools/layout/layout'
import { createLifetime } from '#core/events/lifetime'
import { createLoading } from './canvas/loading/loading'
import { createMenus } from './page/menus/menus'
import { createPanels } from './page/panels'
import { createPickers } from './pickers/pickers'
import { createPresence } from './together/presence/presence'
import { createRemote } from './together/remote/remote'
import { createRunTools } from './running/run-tools'
import { createRunning } from './running/running'
import { createTools } from './tools/tools'
import { createValidation } from './tools/validation/validation'
import { createViews } from './tools/views'
import { createWiring } from './canvas/wiring/wiring'

/**
 * Puts the editor's wings together, from the ground up, in the order of `scripts/rooms.mjs`. A room gets everything
 * below it, names in its own options what it uses of that, and composes its own managers. So work within a room needs
 * no change here.
 */
export function createEditor(options: EditorOptions) {
  const lifetime = createLifetime()
  const room = <Room extends object>(made: Room): Room => {
    if ('dispose' in made) lifetime.own(made.dispose as () => void)
    return made
  }

  const ground = { ...room(createFoundation(options)), journal: createJournal() }
  const drafted = { ...ground, drafts: room(createDrafts(ground)) }
  const edits = { ...drafted, drafts: room(createFunctions(drafted)) }
  const surface = { ...edits, history: room(createHistory(edits)), canvas: room(createCanvas(edits)) }
  const flow = { ...surface, loading: room(createLoading(surface)), wiring: room(createWiring(surface)) }
  const choices = { ...flow, popups: room(createPickers(flow)), remote: room(createRemote(flow)) }
  const activity = {
    ...choices,
    running: room(createRunning(choices)),
    layout: room(createLayout(choices)),
    presence: room(createPresence(choices)),
  }
  const aids = {
    ...activity,
    controls: room(createControls(activity)),
    tools: room(createTools(activity)),
    views: room(createViews(activity)),
    validation: room(createValidation(activity)),
  }
  const runTools = room(createRunTools(aids))
  room(createPanels(aids))
  room(createMenus(aids))
  room(createBlockTools(aids))

  return { ...aids, runTools, dispose: lifetime.dispose }
}

export type Editor = ReturnType<typeof createEditor>
