// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { ClusterRest } from '#core/cluster/cluster-rest'
import { createLifetime } from '#core/events/lifetime'
import { createTypedAhead } from './typed-ahead'

beforeEach(() => {
  sessionStorage.clear()
  document.body.className = 'primary-blueprint'
  vi.useFakeTimers()
  document.execCommand = () => true
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

/** Plays what the operator does: keys, a block that appears or fails, and time that passes. */
async function play(steps: string, user = 'me'): Promise<string> {
  document.body.innerHTML =
    '<i tabindex="0"></i><form role="dialog"><input /></form><b role="dialog" aria-modal="true" tabindex="0"></b>'
  const lifetime = createLifetime()
  const commands: string[] = []
  let settle = (_guid: string | null | void) => {}
  let settled = Promise.resolve()
  let isDue = false
  let own: HTMLElement | null = null
  let isDrawn = true
  let draw = () => {}
  const { waitFor } = createTypedAhead({
    lifetime,
    userId: () => user,
    notify: ({ text }) => void commands.push(`told${/“.*”/s.exec(text!) ?? ''}`),
    selection: { activeActions: new Set(), select() {} },
    isDue: () => isDue,
    isDrawn: () => isDrawn,
    isDragging: () => false,
    settled: () => settled,
    fieldOf: () => own,
    focusValue() {},
  })
  function pressed({ key }: KeyboardEvent): void {
    commands.push(key)
    if (key === 'Enter') (document.activeElement as HTMLElement).blur()
  }
  lifetime.listen(window, 'keydown', pressed, { capture: true })
  const acts: Record<string, () => unknown> = {
    choose: () => waitFor(new Promise((resolve) => (settle = resolve))),
    comes: () => settle('guid'),
    fails: () => settle(null),
    pasted: () => settle(),
    slow() {
      isDue = true
      vi.stubGlobal('requestAnimationFrame', (next: () => void) => setTimeout(next, 1000))
    },
    field() {
      isDue = false
      document.querySelector('input')!.focus()
    },
    beside() {
      isDue = true
      own = document.querySelector('input')!
      own.focus()
    },
    undrawn() {
      isDrawn = false
      settled = new Promise((resolve) => (draw = resolve))
    },
    drawn() {
      isDrawn = true
      commands.push('drawn')
      draw()
    },
    left: lifetime.dispose,
    reload: () => window.dispatchEvent(new Event('pagehide')),
    covered: () => document.querySelector('b')!.focus(),
    pin: () => document.querySelector('i')!.focus(),
    drag: () => document.body.dispatchEvent(new Event('pointerdown', { bubbles: true })),
    drop() {
      // The canvas opens a list for the wire that is dropped.
      document.body.addEventListener('pointerup', () => document.querySelector('input')!.focus(), { once: true })
      document.body.dispatchEvent(new Event('pointerup', { bubbles: true }))
    },
    pause: () => vi.advanceTimersByTimeAsync(400),
  }
  for (const step of steps.split(' ')) {
    if (acts[step]) await acts[step]()
    else
      document.activeElement!.dispatchEvent(
        new KeyboardEvent('keydown', { key: step.replace('_', ' '), bubbles: true }),
      )
    await vi.advanceTimersByTimeAsync(100)
  }
  lifetime.dispose()
  expect(document.querySelector('.unseen-field')).toBeNull()
  return commands.join(' ')
}

it.each([
  ['for a block without a field letters mean nothing', 'choose h comes e l pause m', 'told“hel” m'],
  ['nor do they when it was there first', 'choose comes h Backspace e pause', 'told“e”'],
  ['what ends a text ends that', 'choose comes h e Tab Enter', 'told“he” Tab Enter'],
  [
    'a value gets its keys however late it is there',
    'choose slow comes 4 Enter pause pause pause pause field',
    '4 Enter',
  ],
  ['so it does at once beside the popup of another block', 'choose 4 2 beside comes', '4 2'],
  ['other keys are for the block that has come', 'choose Delete comes Enter', 'Delete Enter'],
  [
    'of a block that fails nothing is left, and none is added to the one before',
    'choose a fails Tab Enter b Enter pause',
    'told“a\n\nb”',
  ],
  ['once the operator has seen that, keys are commands again', 'choose fails Enter pause Enter', 'told Enter'],
  ['they are at once for who has waited for it', 'choose fails pause Enter', 'Enter'],
  ['a search that found nothing can be corrected at once', 'choose fails field Backspace b', 'Backspace b'],
  ['what was meant for its block stays out of it', 'choose fails field a Backspace b pause', 'told“b”'],
  ['from a field Tab waits for no other block', 'choose undrawn field Tab comes', 'Tab'],
  [
    'from the canvas it waits for its block to be drawn, and so do the keys after it',
    'undrawn Tab Enter drawn',
    'drawn Tab Enter',
  ],
  [
    'also when what the block asked for is done',
    'choose undrawn field Enter Tab Enter comes drawn',
    'Enter drawn Tab Enter',
  ],
  ['a pin takes the space bar, and no letters', 'choose comes pin Enter a pause pin _', 'Enter told“a”  '],
  ['the list that the mouse has opened meanwhile has its keys', 'choose a drag fails drop b', 'told“a” b'],
  ['a page that is left gives the text back', 'choose a b x Backspace left comes', 'told“ab”'],
  ['also what had just lost its place', 'choose a fails b left', 'told“ab”'],
  ['the next page keeps its keyboard when the block fails then', 'choose a left fails', 'told“a”'],
  ['or comes, and would open something', 'choose a slow left comes', 'told“a”'],
  ['so does a dialog that covers the page', 'choose a b covered comes pause', 'told“ab”'],
  ['after a paste letters are commands', 'choose g pasted l', 'g l'],
])('%s: %s', async (_, steps, commands) => {
  expect(await play(steps)).toBe(commands)
})

it('a text that waits when the page is loaded anew is offered to the same user of the same cluster, once', async () => {
  const openedBy = (host: string, user: string) => {
    ClusterRest.customHost = host
    return play('pause', user)
  }
  ClusterRest.customHost = 'here'
  await play('choose a b reload')
  expect([await openedBy('here', 'ines'), await openedBy('elsewhere', 'me')]).toEqual(['', ''])
  expect([await openedBy('here', 'me'), await openedBy('here', 'me')]).toEqual(['told“ab”', ''])
})
