import { createControls } from './block/controls'
import { createBlockTools } from './block-tools/block-tools'
import { createCanvas } from './canvas/canvas'
import { createDrafts } from './drafts/drafts'
import { createFoundation, type EditorOptions } from './foundation'
import { createFunctions } from './functions/functions'
import { createHistory } from './history/history'
import { createJournal } from './journal/journal'
import { createLayout } from './layout/layout'
import { createLifetime } from './lifetime'
import { createLoading } from './loading/loading'
import { createMenus } from './menus/menus'
import { createPanels } from './panels/panels'
import { createPickers } from './pickers/pickers'
import { createPresence } from './presence/presence'
import { createRemote } from './remote/remote'
import { createRunTools } from './run-tools'
import { createRunning } from './running/running'
import { createTools } from './tools'
import { createValidation } from './validation/validation'
import { createViews } from './views'
import { createWiring } from './wiring/wiring'

/**
 * Puts the editor's rooms together, floor on floor; `scripts/rooms.mjs` lists the floors. A room gets all that lies below
 * it, names in its own options what it uses of that, and composes its own managers: whoever works in a room has no
 * business here.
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
