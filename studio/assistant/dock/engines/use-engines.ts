/*
 * Joins the engine choice from the setup with what the shown transcript says about its engine.
 * What the transcript names comes first, and the choice fills in until then.
 */
import { computed } from 'vue'
import { engineWords } from '../../transcript/engine-words'
import type { Dock } from '../dock'
import { effortName } from './effort'
import { setupActionFor } from './setup-words'

/** The engines that can be chosen, and the names of what the shown conversation runs on. */
export function useEngines({ setup, thread }: Pick<Dock, 'setup' | 'thread'>) {
  const { choice, engines } = setup
  // With `||` an empty id counts as missing too, so there is always an engine to take words from.
  const engine = thread.read(({ transcript }) => transcript.engine?.engine || choice.value.id || 'claude')
  const words = computed(() => engineWords(engine.value))
  // Undefined if the chosen model isn't in the list; `model` then falls back to the engine's name.
  const chosenModel = computed(() => choice.value.models.find(({ value }) => value === choice.value.model)?.name)
  const options = computed(() =>
    engines.value
      .filter(({ state }) => state !== 'unsupported')
      .map(({ id, state }) => {
        // These are the words of the listed engine, not the outer `words` of the engine in use.
        const words = engineWords(id)
        return { id, state, words, action: setupActionFor(state, words) }
      }),
  )
  return {
    engine,
    words,
    options,
    other: computed(() => options.value.find(({ id }) => id !== choice.value.id)),
    // An engine tells its model as a conversation begins.
    model: thread.read(({ transcript }) => transcript.engine?.model || chosenModel.value || words.value.name),
    effort: thread.read(({ transcript }) => effortName(transcript.engine?.effort || choice.value.effort)),
    isBusy: thread.read(({ transcript }) => transcript.busy),
  }
}
