/*
 * Holds the card views, on a fake runtime, to the rules for a card loaded ahead: it serves its own
 * page, once, and not after it has died.
 */
import { expect, test } from 'vitest'
import { createFakeRuntime, type FakePage } from '../../lib/runtime-fake'
import { recordingLog } from '../../lib/test-tools'
import { createCardViews } from './card-views'
import type { CardEvents } from './surface'

test('a question gets the card that was loaded for its page, unless that has died while it waited', () => {
  const { windows, views } = createFakeRuntime().runtime
  const made: FakePage[] = []
  const failed: number[] = []
  const hostFor = createCardViews({
    windows,
    // Keeps the pages in the order they were made, so `made[0]` is the first card loaded ahead.
    createView() {
      const view = views.create({ bridge: 'card' })
      made.push(view.page as FakePage)
      return view
    },
    isShown: () => false,
    addressOf: String,
    notify: () => {},
    log: recordingLog(),
  })
  const events: CardEvents = {
    failed: (card) => void failed.push(card),
    pageGone: () => {},
    pageWoke: () => {},
    focusFor: () => false,
  }
  const [here, there] = [windows.create({}), windows.create({})].map(({ page }) => hostFor(page, events)!)
  here!.prepareCard()
  here!.prepareCard()
  // The second call finds a spare in place and makes none.
  expect(made).toHaveLength(1)
  expect(there!.createCard().id).not.toBe(made[0]!.id)
  expect(here!.createCard().id).toBe(made[0]!.id)
  // Only once.
  expect(here!.createCard().id).not.toBe(made[0]!.id)

  // The first spare is used up, so this makes a new one, the last in `made`.
  here!.prepareCard()
  const dead = made.at(-1)!
  dead.emit('gone', { reason: 'crashed' })
  expect(here!.createCard().id).not.toBe(dead.id)
  // Nobody was asked on it.
  expect(failed).toEqual([])
})
