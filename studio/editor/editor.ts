import { createControls } from './block/controls'
import { createBlockTools } from './block-tools/block-tools'
import { createCanvas } from './canvas/canvas'
import { createDrafts } from './drafts/drafts'
import { createFoundation, type EditorOptions } from './foundation'
import { createFunctions } from './functions/functions'
import { createHistory } from './journal/history'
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
 * Puts the editor's rooms together, floor on floor. A room gets all that lies below it, names in its own options what it
 * uses of that, and composes its own managers: whoever works in a room has no business here.
 */
export function createEditor(options: EditorOptions) {
  const lifetime = createLifetime()
  const room = <Room extends object>(made: Room): Room => {
    if ('dispose' in made) lifetime.own(made.dispose as () => void)
    return made
  }

  const ground = { ...room(createFoundation(options)), journal: createJournal() }
  const own = { ...ground, drafts: room(createDrafts(ground)) }
  const first = { ...own, drafts: room(createFunctions(own)) }
  const second = { ...first, history: room(createHistory(first)), canvas: room(createCanvas(first)) }
  const third = { ...second, loading: room(createLoading(second)), wiring: room(createWiring(second)) }
  const fourth = { ...third, popups: room(createPickers(third)), remote: room(createRemote(third)) }
  const running = room(createRunning(fourth))
  const fifth = { ...fourth, running, layout: room(createLayout(fourth)), presence: room(createPresence(fourth)) }
  const sixth = { ...fifth, controls: room(createControls(fourth)), tools: room(createTools(fifth)) }
  const editor = { ...sixth, views: room(createViews(fifth)), validation: room(createValidation(fifth)) }
  const runTools = room(createRunTools(fifth))
  room(createPanels(editor))
  room(createMenus(editor))
  room(createBlockTools(editor))

  return { ...editor, runTools, dispose: lifetime.dispose }
}

export type Editor = ReturnType<typeof createEditor>
