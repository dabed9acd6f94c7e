/*
 * Puts several people into one blueprint, each with a browser window of their own, and checks that
 * nobody's work is lost or overwritten without a word. Most tests share the windows of Robin and
 * Tomas and the blueprint made before them, and take blocks from `free`; what they do stays for
 * the tests after them, so their order matters. They edit in one window, wait with `agreed` until
 * everybody has the same picture, and then look at the notices, the records or what the cluster
 * has stored. Failures, lost connections and ended sessions are brought about through
 * `editors.control`.
 */
import type { Page } from 'playwright-core'
import { beforeAll, expect, it, vi } from 'vitest'
import type { ActionRecord } from '../studio/editor/model/records'
import { useEditors } from './support/editors'
import { editBlock } from './support/operator'

const editors = useEditors()
let blueprint: Awaited<ReturnType<typeof editors.newBlueprint>>
/** Robin is "demo". */
let [robin, tomas]: Page[] = []
/** Blocks that aren't wired to each other, a few for each test. */
const free: string[] = []

beforeAll(async () => {
  blueprint = await editors.newBlueprint(60)
  const windows = await Promise.all(['demo', 'tomas'].map((user) => editors.openWindow(user, blueprint.guid)))
  ;[robin, tomas] = windows
  for (const { _meta, type, in_pins, out_pins } of await blueprint.stored()) {
    // Looks only at the blocks taken so far. If A is taken and B is wired to A, B is left out,
    // while C, wired only to B, is taken. So no two of the taken blocks share a wire, and an edit
    // of one leaves the others alone.
    const isWired = [...in_pins, ...out_pins].some(({ action_guid = '' }) => free.includes(action_guid))
    if (type !== 'group' && !isWired) free.push(_meta.guid)
  }
})

const edit = (page: Page, guid: string, fields: Partial<ActionRecord>) => page.evaluate(editBlock, { guid, fields })
const toastOf = (page: Page) => page.locator('.editor-toast').innerText()
const stored = async (guid: string) => (await blueprint.stored()).find(({ _meta }) => _meta.guid === guid)
const agreed = () => blueprint.agreed([robin!, tomas!])

/** Does it while somebody has no connection. */
async function whileAway(deed: () => Promise<unknown>, who = robin!): Promise<void> {
  // The order counts. Offline first, so that the page can't connect again at once when the cluster
  // drops its socket. The id of that connection is still to be had, as it is read from the page
  // and not over the network.
  await who.context().setOffline(true)
  const connection = await who.evaluate(() => window.editor.cluster.websocket_id)
  await editors.control('drop', { connection })
  await deed()
  await who.context().setOffline(false)
}

it('an edit of a block that a colleague has removed keeps it, and both are told', async () => {
  const guid = free[0]!
  await tomas!.evaluate((guid) => window.editor.wiring.removeAction(guid), guid)
  // Robin's window must know of the removal before he edits. The test is about an edit of a block
  // that is known to be removed, not about two changes that cross.
  await agreed()
  await edit(robin!, guid, { label: 'Still needed' })
  await expect.poll(() => toastOf(robin!)).toContain('Tomas Lindqvist')
  await expect.poll(() => toastOf(tomas!)).toContain('Robin Vale')
  await agreed()
  // The kept block must also outlive a save, which is where removals become final.
  await robin!.evaluate(() => window.editor.history.save())
  await agreed()
  expect(await stored(guid)).toMatchObject({ label: 'Still needed' })
})

it('who removes a block after a pause is not taken for somebody who has gone', async () => {
  const { agreed, guid, stored } = await editors.newBlueprint(10)
  const windows = await Promise.all(['demo', 'tomas'].map((user) => editors.openWindow(user, guid)))
  const [robin, tomas] = windows as [Page, Page]
  // Stands for the pause: the cluster is told that Tomas has left while his window stays open.
  // What he does next must still count as his.
  await tomas.evaluate((guid) => window.editor.cluster.request('POST', `blueprintactions/users/leave/${guid}`), guid)
  const block = (await stored()).find(({ type }) => type !== 'group')!._meta.guid
  await edit(robin, block, { label: 'Changed meanwhile' })
  await agreed(windows)
  await tomas.evaluate((guid) => window.editor.selection.select([guid]), block)
  await tomas.keyboard.press('Delete')
  await agreed(windows)
  expect((await stored()).find(({ _meta }) => _meta.guid === block)).toMatchObject({ is_removed: true })
  for (const page of windows) await page.context().close()
})

it('a failure of the cluster costs nobody an edit, whatever a colleague does meanwhile', async () => {
  const [one, two, three] = free.slice(1, 4) as [string, string, string]
  const write = { method: 'PUT', path: 'blueprintactions/bulkunsaved' }
  // Set up before the edits, so that the first write of drafts after this meets the failure, once
  // only.
  await editors.control('fail', { ...write, code: 'INTERNAL_ERROR', times: 1 })
  for (const guid of [one, two, three]) await edit(robin!, guid, { label: 'Mine' })
  await robin!.evaluate(() => window.editor.drafts.sendBulkUpdate())
  // Tomas moves a block whose new label has just failed to reach the cluster. The label and the
  // position must both be there in the end, so neither write may carry the whole block over the
  // other's.
  await edit(tomas!, one, { position: [50016, 50016] })
  await tomas!.evaluate(() => window.editor.drafts.sendBulkUpdate())
  const picture = await agreed()
  expect([one, two, three].map((guid) => picture[guid]!.label)).toEqual(['Mine', 'Mine', 'Mine'])
  expect(picture[one]!.position).toEqual([50016, 50016])
})

it('a reset says whose work goes too, and those people hear of it', async () => {
  const guid = free[4]!
  await edit(robin!, guid, { label: 'By Robin' })
  await agreed()
  // The same block again, so the draft now bears Tomas's name although Robin's label is in it too.
  // The question before the reset must still name Robin.
  await edit(tomas!, guid, { position: [50032, 50032] })
  await agreed()
  const ines = await editors.openWindow('ines', blueprint.guid)
  // The draft names only Tomas. The others tell the rest.
  const others = () => ines.evaluate((guid) => [...window.editor.drafts.othersIn([guid]).keys()], guid)
  await expect.poll(others).toEqual(['demo', 'tomas'])
  await ines.context().close()
  await tomas!.getByRole('button', { name: 'Reset' }).click()
  expect(await tomas!.locator('.reset-confirm').innerText()).toContain('Robin Vale')
  await tomas!.getByRole('button', { name: 'Yes, Reset all' }).click()
  await expect.poll(() => toastOf(robin!)).toContain('Tomas Lindqvist')
  expect((await agreed())[guid]!.label).not.toBe('By Robin')
})

it('the list for a new block is seen in the same place by colleagues, also after a block without a way out', async () => {
  const last = await robin!.evaluate(() => {
    const { blocks, selection, shapes } = window.editor
    // A block with no wire going out and no flow pin that one could start from, so the place of
    // the list can't be taken from such a pin.
    const isLast = ({ type, out_pins, _meta }: ActionRecord) =>
      type !== 'group' && !out_pins.length && !shapes.of(_meta.guid).out.some((pin) => pin.type === 'flow')
    const { guid } = [...blocks.records.values()].find(isLast)!._meta
    selection.select([guid])
    return guid
  })
  // Both windows get the same view. The places compared below are styles on the screen, and they
  // would differ with another camera or zoom.
  for (const page of [robin!, tomas!])
    await page.evaluate((guid) => {
      const { camera, scene } = window.editor.canvas
      camera.show(scene.blocks.get(guid)!, { x: 200, y: 200 }, 0.6)
    }, last)
  await robin!.keyboard.press('Enter')
  const placeOf = (picker: string, page: Page) =>
    page.locator(picker).evaluate((one) => [one.style.left, one.style.top, one.style.scale])
  // Both places are read again in each try, as the mirrored list appears and moves a little later
  // than the real one.
  await vi.waitFor(async () =>
    expect(await placeOf('.picker.is-mirror', tomas!)).toEqual(await placeOf('.picker.add-block', robin!)),
  )
  await robin!.keyboard.press('Escape')
})

it('an open popup lies over the pointer of a colleague', async () => {
  const guid = free[4]!
  /** Whether the popup covers the pointer that Tomas holds there. */
  async function isCovering(popup: string): Promise<boolean> {
    await robin!.locator(popup).waitFor()
    const point = await robin!.evaluate((popup) => {
      const [main, box] = ['.main-print', popup].map((one) => document.querySelector(one)!.getBoundingClientRect())
      // Every window has its own camera, so the point travels as a place on the canvas: 60 to the
      // right and 20 below the corner of the popup.
      return window.editor.canvas.camera.toCanvas({ x: box!.left - main!.left + 60, y: box!.top - main!.top + 20 })
    }, popup)
    const top = await tomas!.evaluate((point) => {
      window.editor.canvas.camera.show(point, { x: 600, y: 300 })
      return document.querySelector('.main-print')!.getBoundingClientRect().top
    }, point)
    // Tomas's camera has put that point at 600, 300 of his canvas. The mouse counts from the
    // window's edge, so the top is added; the left is not, as the canvas is taken to begin there.
    await tomas!.mouse.move(600, top + 300, { steps: 3 })
    return robin!.evaluate((popup) => {
      const [pointer, list] = ['.user-pointer', popup].map((one) => document.querySelector<HTMLElement>(one))
      if (!pointer) return false
      // Only what takes presses is found at a point.
      pointer.style.pointerEvents = 'auto'
      const { left, top } = pointer.getBoundingClientRect()
      // The topmost element comes first, so the smaller index lies higher: popup at 0 and pointer
      // at 5 means covered. A popup that isn't at this point gives -1 and must not count as lying
      // above.
      const found = document.elementsFromPoint(left + 4, top + 4)
      const [below, above] = [pointer, list!].map((one) => found.findIndex((part) => one.contains(part)))
      return above! >= 0 && below! > above!
    }, popup)
  }
  await robin!.evaluate((guid) => {
    window.editor.canvas.focusAction(guid)
  }, guid)
  await robin!.keyboard.press('Enter')
  await expect.poll(() => isCovering('.add-block')).toBe(true)
  await robin!.keyboard.press('Escape')
  await robin!.evaluate((guid) => window.editor.popups.togglePopup(guid, { type: 'actionJSON', open: true }), guid)
  await expect.poll(() => isCovering('[data-popup="actionJSON"]')).toBe(true)
  await robin!.keyboard.press('Escape')
})

it('a paste is one step to undo and to redo, here and on the cluster', async () => {
  const wired = (await blueprint.stored()).find(({ out_pins, type }) => out_pins.length && type !== 'group')!
  // Takes both ends of a wire, so that the paste holds a wire of its own as well as two blocks.
  const copied = [wired._meta.guid, wired.out_pins[0]!.action_guid!]
  // An edit just before the paste. If one undo took back more than the paste, this label would go
  // and the pictures would differ.
  await edit(robin!, free[5]!, { label: 'Before' })
  const before = await agreed()
  const drawn = () => tomas!.evaluate(() => window.editor.canvas.scene.blocks.size)
  const drawnBefore = await drawn()
  await robin!.evaluate((guids) => window.editor.selection.select(guids), copied)
  await robin!.keyboard.press('Control+c')
  await robin!.keyboard.press('Control+v')
  const count = () => robin!.evaluate(() => window.editor.blocks.records.size)
  await expect.poll(count).toBe(Object.keys(before).length + 2)
  const pasted = await agreed()
  await robin!.keyboard.press('Control+z')
  expect(await agreed()).toEqual(before)
  // The records can be right while the drawing still shows the pasted blocks, so what Tomas's
  // canvas holds is counted apart.
  expect(await drawn()).toBe(drawnBefore)
  await robin!.keyboard.press('Control+Shift+z')
  // The pictures are keyed by guid, so the redo has to bring back the same blocks, not new copies
  // of them.
  expect(await agreed()).toEqual(pasted)
})

/** A block with a text, saved, and in view for Robin. */
async function textBlock(at: readonly [number, number]): Promise<string> {
  const type = { type: 'value_default' }
  const made = await robin!.evaluate(([at, type]) => window.editor.wiring.createAction(null, at, type), [
    at,
    type,
  ] as const)
  const { guid } = made!._meta
  await agreed()
  // Saved, so that the block is no longer anybody's draft. What a test does to it later is then
  // the only unsaved change.
  await robin!.evaluate(() => window.editor.history.save())
  await agreed()
  await robin!.evaluate((guid) => window.editor.canvas.focusAction(guid), guid)
  return guid
}

it('whose text gives way to one that was being typed meanwhile hears of it, and both see what it was', async () => {
  // The blocks that the tests add here lie in one row at a top of 39000, with lefts at least 400
  // apart, so that none covers the field of another.
  const guid = await textBlock([39000, 37600])
  await robin!.locator(`#input-${guid}`).click()
  await robin!.keyboard.type('Robin')
  await edit(tomas!, guid, { value: 'Tomas' })
  await tomas!.evaluate(() => window.editor.history.save())
  await expect.poll(async () => (await stored(guid))?.value).toBe('Tomas')
  // Robin's window has taken over the value of Tomas although Robin is still typing. His own words
  // stay in the field and count only when he leaves it.
  await expect.poll(() => robin!.evaluate((guid) => window.editor.blocks.records.get(guid)!.value, guid)).toBe('Tomas')
  await robin!.locator(`#input-${guid}`).blur()
  await expect.poll(() => toastOf(robin!)).toMatch(/replaced what Tomas Lindqvist .* “Tomas”/)
  await expect.poll(() => toastOf(tomas!)).toMatch(/Robin Vale replaced what you .* “Tomas”/)
})

it('text that is being typed keeps its block, though a colleague removes it and saves', async () => {
  const guid = await textBlock([39000, 36800])
  await robin!.locator(`#input-${guid}`).click()
  await robin!.keyboard.type('A long ')
  // Removes first and then answers with the promise of the save, so that `evaluate` waits until
  // the save is done.
  await tomas!.evaluate((guid) => (window.editor.wiring.removeAction(guid), window.editor.history.save()), guid)
  await expect.poll(() => toastOf(robin!)).toContain('Tomas Lindqvist had removed')
  // There is no new click: the field must have kept the keyboard and the first words all through
  // the removal.
  await robin!.keyboard.type('letter')
  await robin!.locator(`#input-${guid}`).blur()
  await agreed()
  expect(await stored(guid)).toMatchObject({ value: 'A long letter' })
})

it('who types in a new block that its author resets keeps the words, and the next keys do nothing', async () => {
  const type = { type: 'value_default' }
  const made = await tomas!.evaluate((type) => window.editor.wiring.createAction(null, [39000, 37200], type), type)
  const { guid } = made!._meta
  await agreed()
  await robin!.evaluate((guid) => window.editor.canvas.focusAction(guid), guid)
  await robin!.locator(`#input-${guid}`).click()
  await robin!.keyboard.type('Half a thought')
  // Gives a stray key something to hit. When the reset takes the field away, Delete could reach
  // the canvas and remove this selected block.
  await robin!.evaluate((guid) => window.editor.selection.select([guid]), free[7]!)
  await tomas!.evaluate(() => window.editor.history.reset())
  await robin!.getByText('Half a thought').waitFor()
  await robin!.keyboard.press('Delete')
  expect(await robin!.evaluate((guid) => window.editor.blocks.records.get(guid)!.is_removed, free[7]!)).toBeFalsy()
})

it('a reset leaves the wire that a colleague has drawn and saved, and the next save stores it whole', async () => {
  const [from, to] = await robin!.evaluate(async () => {
    const { blocks, history, shapes, wiring } = window.editor
    const source = await wiring.createAction(null, [39000, 35200], { type: 'value_default' })
    const sink = await wiring.createAction(null, [39000, 35800], { type: 'state_text' })
    // Both blocks are saved before they are wired, so the wire is all that is unsaved in them.
    await history.save()
    const guids = [source!._meta.guid, sink!._meta.guid] as const
    const endOf = (guid: string, method: 'in' | 'out') => {
      const pin = shapes.of(guid)[method][0]!
      return { action: blocks.records.get(guid)!, pin, method, type: pin.type }
    }
    wiring.chainPins(endOf(guids[0], 'out'), endOf(guids[1], 'in'))
    return guids
  })
  await agreed()
  // The draft of this block now holds Robin's wire and a label by Tomas. Robin saves next and
  // Tomas resets after that: only the label may go.
  await edit(tomas!, to, { label: 'By Tomas' })
  await agreed()
  await robin!.evaluate(() => window.editor.history.save())
  await agreed()
  await tomas!.evaluate(() => window.editor.history.reset())
  const isReset = ({ label, in_pins }: ActionRecord) => !label && in_pins.length === 1
  await expect.poll(async () => isReset((await stored(to))!)).toBe(true)
  await agreed()
  await robin!.evaluate(() => window.editor.history.save())
  await agreed()
  const saved = await Promise.all([from, to].map(stored))
  // A block bears `modified_user` only as a draft. None may be left, and each end must name the
  // other.
  expect(saved.map((block) => block!.modified_user)).toEqual([undefined, undefined])
  expect(saved).toMatchObject([{ out_pins: [{ action_guid: to }] }, { in_pins: [{ action_guid: from }] }])
})

it.each([
  ['a cut wire', false],
  ['a wire to a removed block', true],
])('%s that a reset brings back while nobody may save is cut by one who comes next', async (_, isRemoved) => {
  const { agreed, guid, stored } = await editors.newBlueprint(10)
  const open = (user: string) => editors.openWindow(user, guid)
  const [before, ines] = [await open('demo'), await open('ines')]
  const { _meta, in_pins } = (await stored()).find(({ in_pins }) => in_pins.some(({ action_guid }) => action_guid))!
  const ends = async () => {
    const { in_pins, modified_user } = (await stored()).find((block) => block._meta.guid === _meta.guid)!
    return { wires: in_pins.length, modified_user }
  }
  // Runs in the page and so gets all it needs as an argument. The wire goes in one of two ways:
  // with the block at its other end, or cut by itself.
  const cut = ({ guid, isRemoved }: { guid: string; isRemoved: boolean }) => {
    const { blocks, wiring } = window.editor
    const block = blocks.records.get(guid)!
    const wire = block.in_pins.find(({ action_guid }) => action_guid)!
    return isRemoved ? wiring.removeAction(wire.action_guid!) : wiring.disconnectPin(block, wire as never, 'in')
  }
  await before.evaluate(cut, { guid: _meta.guid, isRemoved })
  await agreed([before, ines])
  // Ines now has a draft of the same block, in which the wire is gone. Once the other window has
  // saved and closed, her reset brings this end back as it was, with its wire.
  await edit(ines, _meta.guid, { position: [50032, 50032] })
  await agreed([before, ines])
  await before.evaluate(() => window.editor.history.save())
  await before.context().close()
  await ines.evaluate(() => window.editor.history.reset())
  expect(await ends()).toEqual({ wires: in_pins.length })

  // Two people come at the same moment, and both find the wire that has only one end. One less in
  // the count, and one notice between them, shows that just one of them cut it; which one is left
  // open.
  const next = await Promise.all(['demo', 'tomas'].map(open))
  await expect.poll(ends).toEqual({ wires: in_pins.length - 1, modified_user: expect.stringMatching(/demo|tomas/) })
  await agreed([...next, ines])
  const notices = await Promise.all(next.map((page) => page.getByText(/^A wire was left on only one/).count()))
  expect(notices.toSorted()).toEqual([0, 1])
  for (const page of [...next, ines]) await page.context().close()
})

it('who had no connection while a colleague went back to a snapshot hears what is gone', async () => {
  const guid = free[0]!
  const byTomas = (path: string, body: object) =>
    editors.control('as', { user: 'tomas', method: 'POST', path: `blueprints/${path}`, body })
  const { _meta } = await byTomas(`snapshots/${blueprint.guid}`, { label: 'Friday' })
  await edit(robin!, guid, { label: 'Saved by Robin' })
  await robin!.evaluate(() => window.editor.history.save())
  await agreed()
  await whileAway(async () => {
    await byTomas(`snapshot/${_meta.guid}/restore`, { confirm: true })
    // Waits until the snapshot has arrived in Tomas's window, or his next edit would be made on
    // the block as it was before.
    const title = () => tomas!.evaluate((guid) => window.editor.blocks.records.get(guid)!.label, guid)
    await expect.poll(title).not.toBe('Saved by Robin')
    // Changes and saves the block once more, so its latest state no longer comes straight from the
    // snapshot. Robin must still be told what became of his label.
    await edit(tomas!, guid, { label: 'Since then' })
    await tomas!.evaluate(() => window.editor.history.save())
  })
  const told = expect.poll(() => toastOf(robin!), { timeout: 9000 })
  await told.toMatch(/Tomas Lindqvist went back to a snapshot.* “Saved by Robin”/)
})

it('who had no connection while a colleague saved a removal hears that the work in the block is gone', async () => {
  const guid = free[10]!
  await edit(robin!, guid, { label: 'Unsaved' })
  await agreed()
  await tomas!.evaluate((guid) => window.editor.wiring.removeAction(guid), guid)
  await expect.poll(() => toastOf(robin!)).toMatch(/removed “Unsaved”.* An edit keeps it/)
  await whileAway(() => tomas!.evaluate(() => window.editor.history.save()))
  // The notice must end after "worked on.", hence the end of line in the pattern. The first notice
  // went on to say that an edit keeps the block, which is no longer true once the removal is
  // saved.
  await expect.poll(() => toastOf(robin!), { timeout: 9000 }).toMatch(/removed “Unsaved”, which you had worked on\.$/m)
})

it('who is renamed while at work can save what was edited before and after that', async () => {
  const [before, after] = free.slice(8, 10) as [string, string]
  await edit(tomas!, before, { label: 'By Tomas' })
  await agreed()
  const [{ _meta }] = await editors.asDemo('users/search', { term: { username: 'tomas' } })
  const rename = [{ type: 'set.field', key: 'username', value: 'tom' }]
  // The name changes while Tomas is away, and he edits on without knowing it. One block has then
  // been edited before the change and one after it, and both must end up under the new name.
  await whileAway(async () => {
    await editors.asDemo(`users/${_meta.guid}`, rename, 'PUT')
    await edit(tomas!, after, { label: 'By Tom' })
  }, tomas!)
  const authors = () =>
    tomas!.evaluate(
      (guids) => guids.map((guid) => window.editor.blocks.records.get(guid)!.modified_user),
      [before, after],
    )
  await expect.poll(authors).toEqual(['tom', 'tom'])
  await agreed()
  // From here on the cluster knows him as "tom". Tests below can go on with his open window, but
  // not with the old username.
  await tomas!.evaluate(() => window.editor.history.save())
  expect(await toastOf(tomas!)).toContain('Successfully saved')
  const kept = await Promise.all([before, after].map(stored))
  expect(kept.map((block) => block!.modified_user)).toEqual([undefined, undefined])
})

it('an edit outlives the end of the session, and so does a sentence that is being typed', async () => {
  const guid = free[6]!
  const typed = await textBlock([39000, 36400])
  await robin!.locator(`#input-${typed}`).click()
  await editors.control('expire', { user: 'demo' })
  await edit(robin!, guid, { label: 'At the last moment' })
  const sentence = 'typed on while the session ends'
  // 31 letters at 80 ms take about two and a half seconds, long enough for the notice to come up
  // in the middle of the sentence.
  await robin!.keyboard.type(sentence, { delay: 80 })
  await robin!.getByText(`Your session on ${editors.host} has ended.`).waitFor()
  expect(await robin!.locator('#host').inputValue()).toBe(editors.host)
  await editors.control('calm')
  // Signing in answers with the page to go on with, and the tests below use it as Robin's.
  robin = await editors.signIn(robin!, 'demo', blueprint.guid)
  expect((await agreed())[guid]!.label).toBe('At the last moment')
  expect(await stored(typed)).toMatchObject({ value: sentence })
})

it('the line in which a long text no longer fits comes into view', async () => {
  await robin!.getByRole('tab', { name: 'Code' }).click()
  const source = robin!.getByRole('textbox', { name: 'Blueprint Language' })
  await expect.poll(() => source.innerText()).toContain(' = ')
  await source.press('Control+End')
  await robin!.keyboard.insertText('gone.flow -> gone_too.flow')
  // Back to the top, away from the faulty line at the end. The editor keeps only the lines near
  // its view in the document, so the mark found below shows that the check has scrolled there.
  await source.press('Control+Home')
  await robin!.getByRole('button', { name: 'Check' }).click()
  await robin!.locator('.cm-lintRange-error').first().waitFor()
  // Takes the inserted line out again, so that the blueprint is unchanged when the canvas comes
  // back.
  await source.press('Control+z')
  await robin!.getByRole('tab', { name: 'Canvas' }).click()
})

it('who works in a blueprint hears who removes it', async () => {
  // Has to stay the last test, as the shared blueprint is gone after it.
  await robin!.evaluate(() => {
    const { drafts, state } = window.editor
    void drafts.deactivate(true)
    state.removeModalActive = true
  })
  await robin!.getByRole('button', { name: 'Remove', exact: true }).click()
  await expect.poll(() => toastOf(tomas!)).toContain('Robin Vale removed this blueprint')
})
