// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createLifetime } from '../lifetime'
import { createTypedAhead } from './typed-ahead'

// The waiting goes by timers, so time moves only where a step advances it.
beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** What the operator does: keys, a block that comes or fails, and time that goes by. */
async function play(steps: string): Promise<string> {
  document.body.innerHTML = '<i tabindex="0"></i><form role="dialog"><input /></form>'
  const lifetime = createLifetime()
  // Resolves the promise of the latest "choose"; before that it does nothing.
  let settle = (_guid: string | null | void) => {}
  const { waitFor } = createTypedAhead({
    lifetime,
    selection: { activeActions: new Set(), select() {} },
    isDue: () => false,
    isDragging: () => false,
    settled: async () => {},
    focusValue() {},
  })
  const commands: string[] = []
  // Must come after createTypedAhead: listeners on the same target run in the order they were
  // added, so a key that is held back there never gets here. What is recorded has been let through
  // or pressed again.
  lifetime.listen<KeyboardEvent>(window, 'keydown', ({ key }) => void commands.push(key), { capture: true })
  const acts: Record<string, () => unknown> = {
    choose: () => waitFor(new Promise((resolve) => (settle = resolve))),
    comes: () => settle('guid'),
    fails: () => settle(null),
    // Undefined is not null: something has come, but there is no guid to select.
    pasted: () => settle(),
    pin: () => document.querySelector('i')!.focus(),
    drag: () => document.body.dispatchEvent(new Event('pointerdown', { bubbles: true })),
    // The listener on the body runs before the one on the window, so the dialog has the keyboard
    // by the time the release is looked at.
    drop() {
      // The canvas opens a list for the wire.
      document.body.addEventListener('pointerup', () => document.querySelector('input')!.focus(), { once: true })
      document.body.dispatchEvent(new Event('pointerup', { bubbles: true }))
    },
    // Long against the 100 ms after each step. In "choose fails Enter pause Enter" only the Enter
    // after it counts.
    pause: () => vi.advanceTimersByTimeAsync(1000),
  }
  for (const step of steps.split(' ')) {
    // A word that is no act is a key, sent to whatever has the keyboard. Steps are split at
    // spaces, so an underscore stands for the space bar.
    if (acts[step]) await acts[step]()
    else
      document.activeElement!.dispatchEvent(
        new KeyboardEvent('keydown', { key: step.replace('_', ' '), bubbles: true }),
      )
    await vi.advanceTimersByTimeAsync(100)
  }
  // All cases share one window, so the listeners have to go before the next one.
  lifetime.dispose()
  // A space bar adds a space to the one that joins, hence the two after "Enter" in the case with
  // the pin.
  return commands.join(' ')
}

it.each([
  ['for a block without a field letters mean nothing', 'choose h comes e l pause m', 'm'],
  ['nor do they when it was there first', 'choose comes h Backspace e', ''],
  ['what ends a text ends that', 'choose comes h e Tab Enter', 'Tab Enter'],
  ['other keys are for the block that has come', 'choose Delete comes Enter', 'Delete Enter'],
  [
    'of a block that fails nothing is left, and none is added to the one before',
    'choose a fails Tab Enter b Enter',
    '',
  ],
  ['once the operator has seen that, keys are commands again', 'choose fails Enter pause Enter', 'Enter'],
  ['a pin takes the space bar, and no letters', 'choose comes pin Enter a pause pin _', 'Enter  '],
  ['the list that the mouse has opened meanwhile has its keys', 'choose a drag fails drop b', 'b'],
  ['after a paste letters are commands', 'choose g pasted l', 'g l'],
])('%s: %s', async (_, steps, commands) => {
  expect(await play(steps)).toBe(commands)
})
