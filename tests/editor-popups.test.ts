import type { Locator, Page } from 'playwright-core'
import { beforeAll, expect, it } from 'vitest'
import { useEditors } from './support/editors'
import { editBlock } from './support/operator'

const editors = useEditors()
let page: Page

beforeAll(async () => {
  page = await editors.openWindow('demo', await editors.guidOf('Block museum'))
  await page.setViewportSize({ width: 1200, height: 800 })
})

/** The only block of its type, with the view on it. */
async function goTo(type: string): Promise<Locator> {
  const guid = await page.evaluate((type) => {
    const block = [...window.editor.blocks.records.values()].find((one) => one.type === type)!
    window.editor.canvas.focusAction(block._meta.guid)
    return block._meta.guid
  }, type)
  return page.locator(`.item[bp-action-guid="${guid}"]`)
}

const isWhole = (popup: Locator) =>
  popup.evaluate((frame) => {
    const { left, top, right, bottom } = frame.getBoundingClientRect()
    return left >= 0 && top >= 60 && right <= innerWidth && bottom <= innerHeight
  })
const hasFocus = (element: Locator) => element.evaluate((one) => one.contains(document.activeElement))

const LONG = 'Was somebody ever to type as much as this into one line of a popup? '.repeat(4).trim()

it.each<[type: string, way: readonly string[], field?: string]>([
  ['trigger_custom_function', ['none'], 'event'],
  ['state_flow_modal', ['Menu', 'description'], 'description'],
  ['array_values_default', ['New entry'], 'fields'],
  ['user_current', ['Select User to Simulate']],
  ['email_event', ['Run settings']],
  ['state_flow_modal', ['Menu', 'view calls']],
])(
  'a popup takes the keyboard and gives it back, is seen whole, and saves in one step: %s, %j',
  async (type, way, field) => {
    const block = await goTo(type)
    const guid = await block.getAttribute('bp-action-guid')
    const popup = page.locator(`.block-popups[bp-action-guid="${guid}"] .action-header-modal`)
    const open = async () => {
      for (const [step, name] of way.entries())
        await (step ? popup.getByRole('menuitem', { name }) : block.getByRole('button', { name })).press('Enter')
      await expect.poll(() => popup.getAttribute('role')).toBe('dialog')
    }
    const stored = () =>
      page.evaluate(
        ([type, field]) => {
          const { records } = window.editor.blocks
          return JSON.stringify([...records.values()].find((one) => one.type === type)![field!] ?? '')
        },
        [type, field] as const,
      )

    await open()
    await expect.poll(() => hasFocus(popup)).toBe(true)
    await expect.poll(() => isWhole(popup)).toBe(true)
    await page.keyboard.press('Escape')
    await expect.poll(() => popup.count()).toBe(0)
    expect(await hasFocus(block.getByRole('button', { name: way[0]! }))).toBe(true)
    if (!field) return

    const before = await stored()
    await open()
    await page.keyboard.insertText(LONG)
    await expect.poll(() => isWhole(popup)).toBe(true)
    await popup.getByRole('button', { name: 'Save' }).press('Enter')
    await expect.poll(async () => (await stored()).length).toBeGreaterThan(LONG.length / 2)
    await page.evaluate(() => window.editor.history.undoRecent())
    expect(await stored()).toBe(before)
  },
)

it('Escape closes the menu of a block that was clicked, and leaves the keys to the canvas', async () => {
  const block = await goTo('state_flow_modal')
  const menu = page.getByRole('menu', { name: 'Block menu' })
  await block.getByRole('button', { name: 'Menu' }).click()
  await expect.poll(() => hasFocus(menu)).toBe(true)
  await page.keyboard.press('Escape')
  await menu.waitFor({ state: 'detached' })
  expect(await hasFocus(block)).toBe(false)
})

it('Escape closes the list of old blocks, also after a press on its text', async () => {
  const chip = page.getByRole('button', { name: /need.? updating/ })
  const list = page.getByRole('dialog', { name: 'Blocks Kelm refused or would refuse' })
  await chip.click()
  await list.locator('footer').click()
  await page.keyboard.press('Escape')
  await list.waitFor({ state: 'detached', timeout: 5000 })
})

it('an open popup has the keyboard back when its row is pressed again', async () => {
  const block = await goTo('storage')
  const search = page.getByRole('dialog', { name: 'Select Storage' }).getByRole('combobox')
  const row = block.locator('button.setting').first()
  await row.click()
  await search.waitFor()
  await row.click()
  expect(await hasFocus(search)).toBe(true)
  await page.keyboard.press('Escape')
  await search.waitFor({ state: 'detached' })
})

it('it keeps it when the canvas has moved the row away from under the second press of a double click', async () => {
  const page = await editors.openWindow('demo', await editors.guidOf('Order intake'))
  await page.setViewportSize({ width: 1200, height: 800 })
  const guid = await page.evaluate(() => {
    const { blocks, canvas } = window.editor
    const { _meta } = [...blocks.records.values()].find((one) => one.system_setting_key === 'warehouse.email')!
    canvas.focusAction(_meta.guid)
    return _meta.guid
  })
  const row = page.locator(`.item[bp-action-guid="${guid}"] button.setting`)
  const search = page.getByRole('dialog', { name: 'Select System Setting' }).getByRole('combobox')
  const place = async () => (await row.boundingBox())!
  async function putAt(top: number) {
    const { x, y } = await place()
    await page.evaluate(([x, y]) => window.editor.canvas.camera.panViewX(x, y), [x - 200, y - top] as const)
    return [x, y]
  }
  await expect.poll(() => putAt(600)).toEqual([200, 600])

  // However long the canvas takes to move on this machine, the presses have the times of a double click.
  const hand = await page.context().newCDPSession(page)
  const first = Date.now() / 1000
  async function press(clickCount: number) {
    const at = { x: 215, y: 615, button: 'left', clickCount } as const
    for (const [index, type] of (['mousePressed', 'mouseReleased'] as const).entries())
      await hand.send('Input.dispatchMouseEvent', { ...at, type, timestamp: first + clickCount / 10 + index / 20 })
  }
  await press(1)
  await search.waitFor()
  await expect.poll(async () => (await place()).y).toBeLessThan(400)
  // The block's body comes under the pointer.
  await expect.poll(() => putAt(540)).toEqual([200, 540])
  await press(2)
  expect(await hasFocus(search)).toBe(true)
  // Any other press is meant for the canvas.
  await page.mouse.click(200, 630)
  expect(await hasFocus(search)).toBe(false)
  await page.close()
})

it('a new block asks for one setting after another, without the mouse', async () => {
  const guid = await page.evaluate(async () => {
    const made = await window.editor.wiring.createAction(null, [50_000, 56_000], { type: 'storage_event' })
    window.editor.canvas.focusAction(made!._meta.guid)
    return made!._meta.guid
  })
  for (const [asked, typed, row] of [
    ['Select a storage event type', 'creat', 'On created'],
    ['Select Storage', 'stock', 'stock'],
  ] as const) {
    const popup = page.getByRole('dialog', { name: asked })
    await expect.poll(() => hasFocus(popup)).toBe(true)
    await page.keyboard.type(typed)
    await popup.locator('.is-active', { hasText: row }).waitFor()
    await page.keyboard.press('Enter')
    await popup.waitFor({ state: 'detached' })
  }
  const settings = await page.evaluate((guid) => {
    const { event, storages } = window.editor.blocks.records.get(guid)!
    return [event, storages]
  }, guid)
  expect(settings).toEqual(['document_created', ['stock']])
})

it('what a new block brings along comes out from under the bar, with the keyboard in its field', async () => {
  await page.evaluate(async () => {
    ;(document.activeElement as HTMLElement).blur()
    const { canvas, wiring } = window.editor
    const [top, left] = [65_000, 56_000]
    canvas.camera.show({ x: left, y: top }, { x: 800, y: canvas.stage.size.height - 150 }, 1)
    // This block stands where the next one's companion would go.
    await wiring.createAction(null, [top - 50, left - 350], { type: 'function_log' })
    await wiring.createAction(null, [top, left], { type: 'function_email' })
  })
  const isSeen = () =>
    page.evaluate(() => {
      const { left, top, width, height } = document.activeElement!.getBoundingClientRect()
      const isField = document.activeElement!.matches('.value')
      return isField && document.elementFromPoint(left + width / 2, top + height - 2) === document.activeElement
    })
  await expect.poll(isSeen).toBe(true)
  await page.keyboard.press('Escape')
})

it('a new block comes out from under the bar', async () => {
  const guid = await page.evaluate(async () => {
    const { canvas, wiring } = window.editor
    const [top, left] = [65_000, 60_000]
    canvas.camera.show({ x: left, y: top }, { x: 500, y: canvas.stage.size.height - 60 }, 1)
    const made = await wiring.createAction(null, [top, left], { type: 'function_search_documents' })
    return made!._meta.guid
  })
  const isSeen = (block: Element) => {
    const { left, bottom, width } = block.getBoundingClientRect()
    return block.contains(document.elementFromPoint(left + width / 2, bottom - 5))
  }
  await expect.poll(() => page.locator(`.item[bp-action-guid="${guid}"]`).evaluate(isSeen)).toBe(true)
})

it('Enter opens the list in view once the blueprint is there, with all that was typed meanwhile', async () => {
  const { guid } = await editors.newBlueprint(0)
  await editors.hold('POST', 'blueprintactions/search')
  const other = await page.context().newPage()
  await other.goto(page.url().replace(/view\/.*/, `view/${guid}`))
  const notice = other.getByText('Loading Blueprint')
  await notice.waitFor()
  await other.keyboard.press('Enter')
  await other.keyboard.type('mail')
  await editors.control('release')
  await notice.waitFor({ state: 'hidden' })
  const list = other.getByRole('dialog', { name: 'Add block' })
  await expect.poll(() => list.getByRole('combobox').inputValue()).toBe('mail')
  await expect.poll(() => isWhole(list)).toBe(true)
  await other.close()
})

it.each(['Enter', 'a double click', 'Enter before a press on the free canvas'])(
  'what is typed after the purpose of a new blueprint was chosen by %s goes into the popup of its first block',
  async (how) => {
    const body = { title: '....', active: false }
    const { _meta } = await editors.control('as', { user: 'demo', method: 'POST', path: 'blueprints', body })
    const other = await page.context().newPage()
    await other.goto(page.url().replace(/view\/.*/, `view/${_meta.guid}`))
    await other.getByRole('button', { name: 'Next step' }).click()
    const purpose = other.getByRole('button', { name: 'Build an API endpoint' })
    await purpose.waitFor()
    await editors.hold('POST', 'blueprintactions')
    await (how === 'a double click' ? purpose.dblclick() : purpose.press('Enter'))
    await other.keyboard.type('orders/')
    if (how.includes('canvas')) await other.mouse.click(300, 500)
    await other.keyboard.type('mine')
    await editors.control('release')
    const address = other.getByRole('dialog', { name: 'URL' }).getByRole('textbox')
    await expect.poll(() => address.inputValue()).toBe('orders/mine')
    await other.close()
  },
)

it('a wire drawn while a list is open opens the next one, and what is typed then is looked for there', async () => {
  const list = page.getByRole('dialog', { name: 'Add block' })
  const guid = await page.evaluate(async () => {
    const made = await window.editor.wiring.createAction(null, [60_000, 56_000], { type: 'function_log' })
    window.editor.canvas.focusAction(made!._meta.guid)
    return made!._meta.guid
  })
  const pin = page.locator(`[bp-action-guid="${guid}"][bp-pin-id="value"] i`)
  await page.locator(`.item[bp-action-guid="${guid}"] header b`).click()
  await page.keyboard.press('Enter')
  await list.waitFor()
  await page.evaluate(() => window.editor.canvas.canvasSettled())
  const { x, y } = (await pin.boundingBox())!
  await page.mouse.move(x + 4, y + 4)
  await page.mouse.down()
  await page.mouse.move(x - 80, y + 160, { steps: 4 })
  await page.mouse.up()
  await page.keyboard.type('text')
  expect(await list.getByRole('combobox').inputValue()).toBe('text')
  await page.keyboard.press('Escape')
})

it('fields are found, made and put in order by keyboard, while a colleague works on the same block', async () => {
  const colleague = await editors.openWindow('ines', await editors.guidOf('Block museum'))
  const block = await goTo('object_new_fields')
  const guid = (await block.getAttribute('bp-action-guid'))!
  const { keyboard } = page
  const marked = page.locator('.pick.is-active')
  const has = (view: Page) =>
    view.evaluate((guid) => {
      const { bp_fields, label } = window.editor.blocks.records.get(guid)!
      return `${label}: ${bp_fields?.map(({ field, type }) => `${field} ${type}`).join(', ')}`
    }, guid)
  const arrives = { timeout: 10_000 }

  await block.getByRole('button', { name: 'Manage fields' }).press('Enter')
  await keyboard.type('tot')
  await keyboard.press('Enter')
  await expect.poll(() => has(page)).toBe('undefined: total number')
  await colleague.evaluate(editBlock, { guid, fields: { label: 'Parcel' } })
  await expect.poll(() => has(page), arrives).toBe('Parcel: total number')

  await keyboard.type('Packed by')
  // To a new field lead two more steps: its kind and its type.
  for (const [letters, row] of [
    ['', 'create a new field'],
    ['stor', 'Storage field'],
    ['da', 'Date'],
  ] as const) {
    await keyboard.type(letters)
    await expect.poll(() => marked.innerText()).toContain(row)
    await keyboard.press('Enter')
  }
  // While the field is made, the next one is looked for.
  await keyboard.type('city')
  await expect.poll(() => has(page)).toBe('Parcel: total number, packed_by date')
  await expect.poll(() => marked.innerText()).toContain('city')
  await keyboard.press('Enter')
  await expect.poll(() => marked.innerText()).toContain('address')
  await keyboard.press('ArrowUp')
  await keyboard.press('Alt+ArrowUp')
  for (const view of [page, colleague])
    await expect.poll(() => has(view), arrives).toBe('Parcel: total number, city value, packed_by date')

  // The pointer rests where it marked a row. Only the one that Enter takes now stands out.
  await page.locator('.pick', { hasText: 'brand' }).hover()
  await keyboard.press('ArrowDown')
  const standsOut = (rows: Element[]) =>
    rows.flatMap((row) => (getComputedStyle(row).backgroundColor === 'rgba(0, 0, 0, 0)' ? [] : row.textContent))
  expect(await page.locator('.pick').evaluateAll(standsOut)).toEqual([await marked.textContent()])
  await keyboard.press('Escape')
  expect(await hasFocus(block.getByRole('button', { name: 'Manage fields' }))).toBe(true)
})

it('in an empty blueprint a popup keeps off the map, Tab and Enter take nothing back, and once all is undone it is empty again', async () => {
  const { _meta: blueprint } = await editors.asDemo('blueprints', { title: 'First steps' })
  const empty = await editors.openWindow('demo', blueprint.guid)
  await empty.setViewportSize({ width: 1280, height: 772 })
  const [keys, picker] = [empty.keyboard, empty.getByRole('dialog', { name: 'Add block' })]
  const standing = () =>
    empty.evaluate(() => [...window.editor.blocks.records.values()].filter(({ is_removed }) => !is_removed).length)
  async function add(text: string, row: string) {
    await keys.press('Enter')
    await picker.waitFor()
    await keys.type(text)
    await picker.locator('.is-active', { hasText: row }).waitFor()
    await keys.press('Enter')
    await picker.waitFor({ state: 'detached' })
  }

  await empty.getByRole('dialog').waitFor()
  await keys.press('Escape')
  await add('function', 'Function')
  const save = empty.getByRole('dialog', { name: 'Name your function' }).getByRole('button', { name: 'Save' })
  await save.click({ trial: true })
  await keys.type('greet')
  await keys.press('Enter')
  await save.waitFor({ state: 'detached' })
  await add('return', 'Return')
  await expect.poll(standing).toBe(2)
  await keys.press('Tab')
  await keys.press('Enter')
  await empty.getByText('Disconnect pin before reconnecting').waitFor()
  expect(await standing()).toBe(2)

  async function undo(): Promise<number> {
    await keys.press('Control+z')
    return standing()
  }
  await expect.poll(undo).toBe(0)
  await empty.getByText('This blueprint is empty').waitFor()

  // From a value Tab leads to its pin, and Enter on to the block that takes it.
  await add('value text', 'Text')
  await keys.type('Hello')
  await keys.press('Tab')
  await add('log', 'Log')
  const flow = () =>
    empty.evaluate(() => {
      const { records } = window.editor.blocks
      return [...records.values()].flatMap(({ value, out_pins }) =>
        value ? [value, records.get(out_pins[0]?.action_guid ?? '')?.type] : [],
      )
    })
  await expect.poll(flow).toEqual(['Hello', 'function_log'])
})

it(
  'what is typed while a block is on its way is meant for it and for the next ones',
  { timeout: 120_000 },
  async () => {
    const { _meta: blueprint } = await editors.asDemo('blueprints', { title: 'In a hurry' })
    const hurried = await editors.openWindow('demo', blueprint.guid)
    const { keyboard } = hurried
    await hurried.getByRole('dialog').waitFor()
    await keyboard.press('Escape')
    async function type(...words: string[]) {
      for (const word of words) {
        await keyboard.press('Enter')
        await keyboard.type(word, { delay: 60 })
      }
    }
    const flow = () =>
      hurried.evaluate(() => {
        const { records } = window.editor.blocks
        const standing = [...records.values()].filter(({ is_removed }) => !is_removed)
        return standing.map(
          ({ type, value, out_pins }) => `${type} > ${value ?? records.get(out_pins[0]?.action_guid ?? '')?.type}`,
        )
      })

    await editors.control('fail', { method: 'POST', path: 'blueprintactions', delay: 500, times: 1000 })
    await type('value text', 'Hellxx')
    for (const key of ['Backspace', 'ArrowLeft', 'Delete']) await keyboard.press(key)
    // An input method, a dead key and a paste insert text like this.
    await keyboard.insertText('ó')
    for (const key of ['Home', 'A', 'Escape']) await keyboard.press(key)
    for (const away of ['Delete', 'Backspace', 'Control+z']) {
      await type('log', '')
      await keyboard.press(away)
    }
    await type('repeat', '', 'log', '')
    await keyboard.press('Escape')
    await type('for', '')
    const made = [
      'value_default > AHelló',
      'schedule_repeating_event > function_log',
      'function_log > function_foreach',
      'function_foreach > undefined',
    ]
    await expect.poll(flow, { timeout: 30_000 }).toEqual(made)

    // Using the mouse meanwhile loses neither the block nor its text, and the next keys are for what was clicked.
    const log = await hurried.evaluate(() => {
      const blocks = [...window.editor.blocks.records.values()]
      return blocks.find(({ type, is_removed }) => type === 'function_log' && !is_removed)!._meta.guid
    })
    await hurried.locator(`[bp-action-guid="${log}"][bp-pin-id="value"]`).press('Enter')
    await keyboard.type('value text')
    await keyboard.press('Enter')
    await keyboard.type('Bye')
    await hurried.locator('.item.function_foreach header b').click()
    await keyboard.press('Delete')
    made.splice(2, 2, 'function_log > undefined', 'value_default > Bye')
    await expect.poll(flow, { timeout: 30_000 }).toEqual(made)

    // The value block that a new block brings along takes the typed text, also while the canvas is zoomed out.
    await hurried.evaluate(() => window.editor.canvas.camera.zoomTo(0.3, { x: 600, y: 400 }))
    await type('send e', 'Order')
    await keyboard.press('Escape')
    made.push('function_email > undefined', 'value_default > Order')
    await expect.poll(flow, { timeout: 30_000 }).toEqual(made)
    await editors.control('calm')
  },
)

it('tags that are pressed one after another all count, though the list is closed before the first is saved', async () => {
  const path = `blueprints/${await editors.guidOf('Block museum')}`
  const tags = async () => (await editors.asDemo(path, {}, 'GET')).tags.map(({ name }: { name: string }) => name)
  await page.evaluate(() => (window.editor.state.openTagsModalActive = true))
  await editors.control('fail', { method: 'PUT', path: 'blueprints/apply', delay: 500, times: 1 })
  for (const name of ['mail', 'stock', 'portal']) await page.getByTitle(name, { exact: true }).click()
  await page.getByRole('button', { name: 'Done' }).click()
  await expect.poll(tags).toEqual(expect.arrayContaining(['mail', 'stock', 'portal']))
})

it.each([
  ['state_flow_modal', '.item', /^Menu$/, '[role="menu"]'],
  ['group', '.action-group', /^(Colour|Close colours)$/, '.swatches'],
  ['group', '.editor-menu', /^Danger Zone$/, '.danger .side-item'],
])('a double click opens it, and a later press closes it: %s %s %s', async (type, place, name, opened) => {
  const block = await goTo(type)
  if (place === '.editor-menu') await page.getByTitle('Menu  M').click()
  const button = (place === '.item' ? block : page.locator(place).first()).getByRole('button', { name })
  const press = (detail: number) =>
    button.evaluate((pressed, detail) => {
      pressed.dispatchEvent(new MouseEvent('click', { detail, bubbles: true }))
    }, detail)
  await press(1)
  await page.locator(opened).waitFor()
  await press(2)
  await page.evaluate(() => new Promise(requestAnimationFrame))
  expect(await page.locator(opened).count()).toBe(1)
  await press(1)
  await page.locator(opened).waitFor({ state: 'detached' })
  await page.keyboard.press('Escape')
})

it.each(['.name', '[aria-label="Tidy frame"]', '[aria-label="Colour"]'])(
  "a click on a frame's button leaves the keys to the canvas: %s",
  async (selector) => {
    await goTo('group')
    const frame = page.locator('.action-group').first()
    // The frame is wider than the window.
    await frame.locator(selector).evaluate((button: HTMLElement) => {
      button.focus()
      button.dispatchEvent(new MouseEvent('click', { detail: 1, bubbles: true }))
    })
    if (selector === '.name') await page.locator('.scrim').waitFor()
    await page.keyboard.press('Escape')
    await page.locator('.scrim').waitFor({ state: 'detached' })
    expect(await hasFocus(frame)).toBe(false)
  },
)
