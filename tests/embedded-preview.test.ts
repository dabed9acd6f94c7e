/*
 * Embeds a blueprint in an iframe inside a page of the desktop and checks what the two tell each
 * other by messages. The frame announces that it is ready, the page answers with a token, and a
 * failure comes back as another message. Both tests share one page, and the second clears it
 * before it embeds again.
 */
import type { Frame } from 'playwright-core'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { cleanUp, newDataDir, ownAddress, startCluster, startStudio, until } from './support/studio'

let cluster: Awaited<ReturnType<typeof startCluster>>
let page: Frame

beforeAll(async () => {
  cluster = await startCluster(ownAddress())
  const studio = await startStudio(newDataDir(), { program: 'dev-host.js' })
  page = (await studio.open(cluster, 'home')) as Frame
})
afterAll(cleanUp)

/** Frames a page as a card of the Assistant does, and hands it a token when it asks. */
const embed = (address: string, token: string): Promise<void> =>
  page.evaluate(
    ([address, token]) => {
      const frame = Object.assign(document.createElement('iframe'), { src: address, name: 'preview' })
      // Listens before the frame is added, so its first message cannot be missed. Messages from
      // other windows get no answer, and the token is posted to the page's own origin, so a frame
      // from elsewhere would not receive it.
      addEventListener('message', ({ source, data }) => {
        if (source === frame.contentWindow && data.type === 'kelm-embed-ready')
          frame.contentWindow!.postMessage({ type: 'kelm-embed-token', token }, origin)
      })
      document.body.append(frame)
    },
    [address, token] as const,
  )
const framed = () => until(() => page.childFrames().find((frame) => frame.name() === 'preview'))
/**
 * Frames of the same origin in one tab share sessionStorage, so an embedded page that stored its
 * own sign-in there would overwrite this one.
 */
const ticket = () => page.evaluate(() => sessionStorage.getItem('access_token'))

it('shows a blueprint inside a page of the desktop, which keeps its own sign-in', async () => {
  const before = await until(ticket)
  const guid = await cluster.guidOf('Order intake')
  const address = `/${cluster.host}/blueprints/view/${guid}?embed=preview&skip_activity=true`
  await embed(address, await cluster.token('demo'))
  await (await framed()).locator('.primary-blueprint canvas').waitFor()
  expect(await ticket()).toBe(before)
})

it('of a removed blueprint the page around it is told, and keeps the keyboard', async () => {
  const guid = `${'a'.repeat(64)}b01`
  await page.evaluate(() => {
    // This also removes the frame of the test before, which has the same name and would be found
    // first.
    document.body.replaceChildren(document.createElement('input'))
    document.querySelector('input')!.focus()
    // The title keeps the type of the latest message, which the test can wait for from outside.
    addEventListener('message', ({ data }) => void (document.title = data.type))
  })
  await embed(`/${cluster.host}/blueprints/view/${guid}?embed=preview`, await cluster.token('demo'))
  await page.waitForFunction(() => document.title === 'kelm-embed-failed')
  // Keys go to whatever has the focus, so the text arrives in the input only if the frame has not
  // taken it.
  await page.page().keyboard.type('And on')
  expect(await page.locator('input').inputValue()).toBe('And on')
  expect(await (await framed()).getByRole('alertdialog').count()).toBe(0)
})
