import { setTimeout as wait } from 'node:timers/promises'
import type { Frame } from 'playwright-core'
import type { EngineId } from '../../host/assistant/engines/contract'
import type { StoredEvent } from '../../libs/assistant/events'
import { startModel } from '../../packages/scripted-engines/model'
import { askingCard } from './cards'
import { homeWith, PROGRAMS, type Program } from './engines'
import { holdEditor } from './operator'
import { endLater, newDataDir, ownAddress, startCluster, startStudio, until } from './studio'

export const ENGINE_NAMES: Record<EngineId, string> = { claude: 'Claude', codex: 'ChatGPT' }

const installed = PROGRAMS.filter(({ isReal }) => isReal)
/** Studios with two engines each: the stand-ins, the oldest programs that may run, and the newest that were tried. */
export const STUDIOS = [
  PROGRAMS.filter(({ isReal }) => !isReal),
  installed.filter((_, at) => at % 2 === 0),
  installed.filter((_, at) => at % 2 === 1),
].flatMap((programs) => (programs.length ? { programs, name: programs.map(({ name }) => name).join(' and ') } : []))

/** The Assistant's panel, open in a studio that runs these programs, and somebody who works with it. */
export async function openPanel(programs: readonly Program[]) {
  const model = await startModel()
  endLater(model.close)
  const [data, home] = [newDataDir(), homeWith(programs, model.url)]
  const cluster = await startCluster(ownAddress())
  const studio = await startStudio(data, { program: 'dev-host.js', env: { KELM_STUDIO_HOME: home } })
  let page = (await studio.open(cluster, 'home')) as Frame

  const press = (key: string) => page.page().keyboard.press(key)
  async function open(): Promise<void> {
    await page.locator('#app h1').first().waitFor()
    // On a busy machine a page gets the keyboard a moment after it shows.
    await page.waitForFunction(() => document.hasFocus())
    await press('Control+j')
  }
  await open()
  const button = (name: string, frame = page) => frame.getByRole('button', { name, exact: true })

  async function goTo(route: string): Promise<void> {
    const address = `/${cluster.host}/${route}`
    await page.evaluate(([host, address]) => kelmDesktop!.openCluster(host!, address), [cluster.host, address])
    page = await studio.frame(address)
  }
  /** As with the menu's Reload. The panel is open again then. */
  async function loadAgain(): Promise<void> {
    await Promise.all([page.waitForNavigation(), page.evaluate(() => location.reload())])
    await open()
  }
  async function switchTo(engine: EngineId): Promise<void> {
    await page.getByRole('button', { name: /^Runs on/ }).click()
    await page.getByRole('menuitemradio', { name: ENGINE_NAMES[engine] }).click()
    await button(`Runs on ${ENGINE_NAMES[engine]}`).waitFor()
  }
  async function startOn(engine: EngineId): Promise<void> {
    await button('Start a new conversation').click()
    await switchTo(engine)
  }
  const box = () => page.getByRole('textbox', { name: 'Message the assistant' })
  async function say(text: string): Promise<void> {
    await box().fill(text)
    await press('Enter')
  }

  /** What has happened since the last message. */
  async function soFar(): Promise<StoredEvent[]> {
    const all: StoredEvent[] = await page.evaluate(async (host) => {
      const [newest] = (await kelmDesktop!.assistantList(host)).toSorted((a, b) => b.updatedAt - a.updatedAt)
      return kelmDesktop!.assistantHistory(host, newest!.id)
    }, cluster.host)
    return all.slice(all.findLastIndex(({ type }) => type === 'user-message'))
  }
  /** The same, once the answer to it is over. */
  const turn = (): Promise<StoredEvent[]> =>
    until(async () => {
      const events = await soFar()
      return events.some(({ type }) => type === 'turn-done') ? events : null
    })

  /** The frame that asks: the card, or the window's own where it was too busy to draw one in time. */
  async function asking(): Promise<Frame | null> {
    const shell = page.parentFrame()!
    return (await shell.locator('dialog').isVisible()) ? shell : askingCard(page.page())
  }
  /** Presses until the question is gone: a card that has just moved wants another press. */
  async function answer(pressIn: (frame: Frame) => Promise<unknown>): Promise<void> {
    await until(asking)
    await until(async () => {
      const frame = await asking()
      if (frame) await pressIn(frame).catch(() => {})
      return !frame
    })
  }

  /** How many blocks the preview of a flow shows. */
  async function previewed(): Promise<number> {
    await button('Preview').click()
    const preview = await until(() => page.childFrames().find((frame) => frame.url().includes('embed=preview')))
    await preview.waitForFunction(holdEditor)
    const blocks = await preview.evaluate(() => window.editor.blocks.records.size)
    await button('Hide preview').click()
    await box().focus()
    return blocks
  }

  /** What somebody does with the mouse, or with the keys alone. */
  const hands = {
    mouse: {
      /** Presses until the button is gone: one that has just come up doesn't take a press at once. */
      press: (name: string) =>
        until(async () => {
          await button(name)
            .click({ timeout: 1000 })
            .catch(() => {})
          // A press that counts takes the button away, if not at once.
          const gone = button(name).waitFor({ state: 'hidden', timeout: 1000 })
          return gone.then(
            () => true,
            () => false,
          )
        }),
      answer: (name: string) => answer((frame) => button(name, frame).click({ timeout: 1000 })),
    },
    keyboard: {
      async press(name: string) {
        await until(async () => {
          await press('Shift+Tab')
          return (await page.evaluate(() => document.activeElement!.textContent!.trim())) === name
        })
        await press('Enter')
      },
      /** One key at a time, by where the keyboard is: on its way to a card it may be slow. */
      answer: (name: string) =>
        answer(async (frame) => {
          const at = await frame.evaluate(() => document.activeElement!.closest('button')?.textContent?.trim())
          await press(at === undefined ? 'Control+Enter' : at === name ? 'Enter' : 'Tab')
          await wait(200)
        }),
    },
  }

  return {
    data,
    home,
    cluster,
    studio,
    hands,
    goTo,
    loadAgain,
    startOn,
    switchTo,
    say,
    press,
    soFar,
    turn,
    asking,
    previewed,
    hasKeyboard: () => box().evaluate((field) => field === document.activeElement && document.hasFocus()),
    /** Waits until the panel shows this text. */
    shows: (text: string) => page.getByText(text, { exact: true }).last().waitFor({ timeout: 0 }),
    count: (text: string) => page.getByText(text, { exact: true }).count(),
  }
}
