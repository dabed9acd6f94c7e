import { cardChannel, type CardPush } from '#libs/assistant/card'
import type { ApprovalCardNotice } from '#libs/assistant/approvals'
import type { Page, View, Win, Windows } from '#runtime/types'
import type { Logger, PageRecord } from '../../lib/types'
import type { CardEvents, CardHost, CardView } from './surface'

const CARD_PAGE = '/studio/assistant/card/index.html'
/** A little longer than the card takes to fade. */
const LEAVE_MS = 170
/** Moves the keyboard onto the card; answers nothing. */
const CARD_KEYS = 'Mod+Enter'

export interface CardViewOptions {
  windows: Pick<Windows, 'of'>
  createView(record: PageRecord): View
  /** Whether it is the page of the Assistant's window that the operator sees there. */
  isShown(page: Page): boolean
  /** Where a page of the studio is loaded from. */
  addressOf(route: string): string
  notify(page: Page, notice: ApprovalCardNotice): void
  log: Logger
}

/** Draws cards in views of their own, above the pages of the operator's windows. */
export function createCardViews({ windows, createView, isShown, addressOf, notify, log }: CardViewOptions) {
  const watched = new WeakSet<Page>()
  /**
   * One card for each page that may soon need it, since to load one takes longest. It has no question yet, so whatever it
   * says counts for nothing.
   */
  const spares = new WeakMap<Page, CardView>()

  function watch(page: Page, win: Win, { pageGone, pageWoke }: CardEvents): void {
    if (watched.has(page)) return
    watched.add(page)
    page.on('destroyed', () => pageGone(page.id))
    page.on('replaced', () => pageGone(page.id))
    win.on('focus', () => pageWoke(page.id))
  }

  function prepareCard(below: Page, win: Win, events: CardEvents): void {
    if (below.destroyed || spares.has(below)) return
    const card = createCard(below, win, events)
    card.setVisible(false)
    card.load()
    spares.set(below, card)
  }

  function takeSpare(below: Page): CardView | null {
    const card = spares.get(below)
    if (!card) return null
    spares.delete(below)
    card.setVisible(true)
    // Its page has looked for a question before there was one.
    return { ...card, load: card.arm }
  }

  function createCard(below: Page, win: Win, events: CardEvents): CardView {
    const view = createView({ kind: 'card', cluster: null })
    const { page } = view
    const push = (name: CardPush) => page.destroyed || page.send(cardChannel(name))
    let giveKeysBack: (() => void) | null = null

    const fail = (what: string, reason: string) => {
      log.warn(`the approval card ${what}:`, reason)
      if (spares.get(below) !== card) return events.failed(page.id)
      spares.delete(below)
      view.destroy()
    }
    // It opens nothing and goes nowhere.
    page.policy({ navigate: () => 'deny' })
    page.on('load-failed', ({ text }) => text === 'ERR_ABORTED' || fail('did not load', text))
    page.on('bridge-failed', ({ message }) => fail('has no bridge', message))
    page.on('gone', ({ reason }) => fail('stopped', reason))
    page.on('console', ({ level, text, source }) => {
      // The development server's own script may not call back from here.
      if (/^(error|warning)$/.test(level) && !source.includes('/@vite/')) log.warn('approval card:', text)
    })
    // Until it is drawn it is larger than the question, and see-through.
    view.setPressable(false)
    view.attach(win)

    const card: CardView = {
      id: page.id,
      place(bounds, zoom) {
        if (page.zoom() !== zoom) page.setZoom(zoom)
        view.setBounds(bounds)
      },
      setVisible: view.setVisible,
      setReachable(reachable) {
        view.setPressable(reachable)
        giveKeysBack?.()
        giveKeysBack = reachable ? below.claimKeys(CARD_KEYS, () => events.focusFor(below.id)) : null
      },
      load: () => void page.load(addressOf(CARD_PAGE)),
      arm: () => push('onArm'),
      focus() {
        page.focus()
        push('onFocus')
      },
      leave() {
        push('onLeave')
        setTimeout(view.destroy, LEAVE_MS)
      },
      destroy: view.destroy,
    }
    return card
  }

  /** Null: the operator can't see the page, or it is none that can ask. */
  return function hostFor(page: Page, events: CardEvents): CardHost | null {
    const win = windows.of(page)
    if (!win || win.destroyed || !(win.page === page || isShown(page)) || !win.visible()) return null
    watch(page, win, events)
    return {
      id: page.id,
      bounds: { x: 0, y: 0, ...win.contentSize() },
      zoom: page.zoom(),
      createCard: () => takeSpare(page) ?? createCard(page, win, events),
      prepareCard: () => prepareCard(page, win, events),
      notify: (notice) => notify(page, notice),
      focus: page.focus,
    }
  }
}
