/*
 * Lets three people edit one blueprint at the same time while the cluster makes trouble, then
 * checks what each window and the store hold. The blocks are dealt out so that a change to
 * somebody's own block can be traced to that person, and a few shared blocks bring the conflicts.
 * Each colleague record is changed as the test goes on: the page is replaced after a reload, a
 * crash or a new sign-in, and the guids after each bout of work. Comparisons wait until the
 * windows agree with one another.
 */
import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { useEditors } from './support/editors'
import { editBlock, editLast, partFrom, settle, undoAll, work } from './support/operator'
import { brokenWires, differences, pictureOf, type Picture } from './support/pictures'

const editors = useEditors()

interface Colleague {
  user: string
  page: Page
  /** The blocks that only this colleague works on. */
  guids: string[]
}

/** Opens the blueprint for three people, who take a third of the blocks each. */
const shareOut = (blueprint: string, blocks: readonly string[]): Promise<Colleague[]> =>
  Promise.all(
    ['demo', 'tomas', 'ines'].map(async (user, who) => {
      const page = await editors.openWindow(user, blueprint)
      return { user, page, guids: blocks.filter((_, at) => at % 3 === who) }
    }),
  )

/**
 * A guid that the picture does not hold is left out without an error, so a block removed on one
 * side is simply absent there when two such pictures are compared.
 */
const only = (picture: Picture, guids: readonly string[]): Picture =>
  Object.fromEntries(Object.entries(picture).filter(([guid]) => guids.includes(guid)))

const [ROBIN, TOMAS, INES] = ['Robin Vale', 'Tomas Lindqvist', 'Ines Duarte']
/**
 * One entry for each window, in the order in which shareOut opens them. The names are sorted as
 * presentIn sorts them. One's own avatar is marked with "(you)", and one's own pointer is not
 * drawn.
 */
const EVERYBODY = [
  { avatars: [INES, `${ROBIN} (you)`, TOMAS], pointers: [INES, TOMAS] },
  { avatars: [INES, ROBIN, `${TOMAS} (you)`], pointers: [INES, ROBIN] },
  { avatars: [`${INES} (you)`, ROBIN, TOMAS], pointers: [ROBIN, TOMAS] },
]

/** Whom each window shows once all of them have moved their pointers. */
async function presentIn(pages: readonly Page[]): Promise<object[]> {
  // Two places, because a poll repeats this: the pointer ends at 500 and goes back to 400, so each
  // call really moves it.
  for (const x of [400, 500]) await Promise.all(pages.map((page) => page.mouse.move(x, 400)))
  return Promise.all(
    pages.map(async (page) => {
      const titles = (avatars: Element[]) => avatars.map((avatar) => avatar.getAttribute('title')).toSorted()
      return {
        avatars: await page.locator('.people .avatar').evaluateAll(titles),
        pointers: (await page.locator('.user-pointer .name').allTextContents()).toSorted(),
      }
    }),
  )
}

it(
  'three windows, reloaded, killed and cut off, end with one canvas, and each takes back its own work only',
  {
    timeout: 120_000,
  },
  async () => {
    const blueprint = await editors.newBlueprint(60)
    const atFirst = pictureOf(await blueprint.stored())
    const [shared, ...blocks] = Object.keys(atFirst).filter((guid) => atFirst[guid]!.type !== 'group')
    const colleagues = await shareOut(blueprint.guid, blocks)
    // A function and not a list, since reload and crash put another page into the record.
    const pages = () => colleagues.map(({ page }) => page)

    // Round 0 reloads the window of demo, round 1 crashes that of tomas; the window of ines stays
    // open throughout. The seeds differ for each bout: 0 to 2 and 50 to 52 in the first round, 100
    // to 102 and 150 to 152 in the second.
    for (const [round, comeBack] of [editors.reload, editors.crash].entries()) {
      const calm = editors.makeTrouble()
      await Promise.all(
        colleagues.map(async (colleague, who) => {
          // The list that work answers with replaces the old one, so the next bout and the
          // comparisons go by the blocks as they are then.
          const bout = async (seed: number) =>
            (colleague.guids = await colleague.page.evaluate(work, { seed, edits: 10, guids: colleague.guids }))
          await bout(100 * round + who)
          if (who === round) {
            await colleague.page.evaluate(settle)
            colleague.page = await comeBack(colleague.page)
          }
          await bout(100 * round + who + 50)
        }),
      )
      await calm()
      await expect.poll(() => presentIn(pages()), { timeout: 30_000 }).toEqual(EVERYBODY)
    }

    // One after another they put their name on the same block.
    for (const { page, user } of colleagues) {
      // Every window must have the label before the next one is written. Otherwise the edits would
      // overlap, and the values that the undos bring back would depend on timing.
      await blueprint.agreed(pages())
      await page.evaluate(editBlock, { guid: shared!, fields: { label: user } })
    }

    let now = await blueprint.agreed(pages())
    const names: unknown[] = []
    for (const { page, guids } of colleagues) {
      const before = now
      await page.evaluate(undoAll)
      now = await blueprint.agreed(pages())
      names.push(now[shared!]!.label)
      // The undo of one person must leave the blocks of the other two as they were just before it,
      // and bring that person's own back to the first picture. For demo and tomas it has to reach
      // back past the reload or the crash.
      const theirs = colleagues.flatMap((colleague) => (colleague.page === page ? [] : colleague.guids))
      expect(differences(only(before, theirs), only(now, theirs))).toEqual({})
      expect(differences(only(atFirst, guids), only(now, guids))).toEqual({})
    }
    // The label was set to demo, tomas, ines in turn. The undos of demo and tomas leave it alone,
    // since ines wrote last. Her own undo brings back the value she found, which is tomas,
    // although he has undone his work by then.
    expect(names).toEqual(['ines', 'ines', 'tomas'])
  },
)

it(
  'whatever others remove or reset, and whoever has to sign in again: nobody loses an edit of a block of their own',
  { timeout: 120_000 },
  async () => {
    const blueprint = await editors.newBlueprint(60)
    const blocks = (await blueprint.stored()).flatMap(({ type, _meta }) => (type === 'group' ? [] : _meta.guid))
    // Takes the first four out of the list, so that they belong to nobody when the rest is dealt
    // out.
    const shared = blocks.splice(0, 4)
    const colleagues = await shareOut(blueprint.guid, blocks)
    const [robin, tomas, ines] = colleagues as [Colleague, Colleague, Colleague]
    const pages = () => colleagues.map(({ page }) => page)
    // A block that is removed takes its wires from its neighbours, and one that is reset brings them back.
    await robin.page.evaluate(partFrom, shared)
    await robin.page.evaluate(() => window.editor.history.save())
    // An undo would bring back the wires.
    await robin.page.evaluate(() => window.editor.journal.clear())
    await blueprint.agreed(pages())

    const edited: Window['edited'] = {}
    const wentBack: string[] = []
    // Adds what this window recorded to the common record. The marks live in the page, so they
    // have to be fetched before the page is replaced.
    async function bout(colleague: Colleague, seed: number): Promise<void> {
      const { page, guids } = colleague
      colleague.guids = await page.evaluate(work, { seed, edits: 15, guids, shared })
      const seen = await page.evaluate(() => ({ edited: window.edited, wentBack: window.wentBack }))
      Object.assign(edited, seen.edited)
      wentBack.push(...seen.wentBack)
    }
    const calm = editors.makeTrouble()
    await Promise.all(colleagues.map((colleague, who) => bout(colleague, 10 + who)))
    await calm()

    async function signInAgain(): Promise<void> {
      await bout(tomas, 21)
      await editors.control('expire', { user: 'tomas' })
      // This edit is made after the session was ended and before the new sign-in. It goes into the
      // record of expected edits, so losing it on the way through the sign-in fails the test.
      Object.assign(edited, await tomas.page.evaluate(editLast, tomas.guids))
      await tomas.page.locator('.sign-in').waitFor()
      await editors.control('calm')
      tomas.page = await editors.signIn(tomas.page, 'tomas', blueprint.guid)
    }
    async function reset(): Promise<void> {
      await bout(ines, 22)
      await ines.page.evaluate(() => window.editor.history.reset())
      // A reset takes back her edits on purpose, so they are no longer expected. This has to
      // follow her bout, which would otherwise enter them again.
      for (const guid of ines.guids) delete edited[guid]
    }
    await Promise.all([bout(robin, 20), signInAgain(), reset()])

    const now = await blueprint.agreed(pages())
    // Shared blocks are left out, because there another person's edit may rightly win.
    const own = colleagues.flatMap(({ guids }) => guids.filter((guid) => guid in edited))
    const last = pictureOf(own.map((guid) => edited[guid]!))
    expect([differences(last, only(now, own)), wentBack]).toEqual([{}, []])
    expect(brokenWires(await blueprint.stored())).toEqual([])
  },
)
