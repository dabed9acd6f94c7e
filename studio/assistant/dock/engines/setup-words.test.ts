/*
 * Takes setup states through `setupScreen` and `setupActionFor` with the words for one engine, and
 * compares the steps, the button and the note.
 */
import { expect, test } from 'vitest'
import { engineWords } from '../../transcript/engine-words'
import { setupActionFor, setupScreen } from './setup-words'

// The reason only matters for `version-unchecked`, so the other rows pass `old` without effect.
// That state is also the one with a third step. States without hope have no steps, which join to
// an empty text.
test.each([
  ['not-installed', 'old', 'current, ahead', 'Install Codex', /plan that includes Codex/],
  ['untrusted', 'old', 'current, ahead', 'Install Codex', /could not verify its signature/],
  ['not-signed-in', 'old', 'done, current', 'Sign in', /goes to OpenAI/],
  ['version-unchecked', 'old', 'done, done, current', 'Update Codex', /older than Kelm Studio supports/],
  ['version-unchecked', 'refused', 'done, done, current', 'Update Codex', /switched this version of Codex off/],
  ['unsupported', 'old', '', undefined, /^$/],
  ['unavailable', 'old', '', undefined, /^$/],
] as const)('%s (%s) shows what is done and the one thing to do', (state, reason, steps, label, note) => {
  const words = engineWords('codex')
  const screen = setupScreen(state, reason, words)
  expect(screen.steps.map((step) => step.state).join(', ')).toBe(steps)
  expect(setupActionFor(state, words)?.label).toBe(label)
  expect(screen.note).toMatch(note)
})
