import { get } from 'node:http'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { cleanUp, endLater, newDataDir, ownAddress, startCluster, startStudio } from './support/studio'
import { startWindows } from './support/windows'

let cluster: Awaited<ReturnType<typeof startCluster>>
let page: Page

beforeAll(async () => {
  cluster = await startCluster(ownAddress())
  const { openWindow } = await startWindows(cluster)
  page = await openWindow('demo', 'node-update')
})
afterAll(cleanUp)

it('a lost connection is news again after each upgrade, also where nobody followed it to its end', async () => {
  const lost = page.getByRole('alertdialog', { name: 'Connection Lost' })
  const dialog = page.getByRole('dialog')
  async function upgrade(ends: string): Promise<void> {
    await cluster.control('upgrade', { ends, pace: 50 })
    await page.getByRole('button', { name: 'Upgrade' }).first().click()
    await dialog.getByRole('button', { name: 'Upgrade' }).click()
  }
  await upgrade('silent')
  await dialog.getByText('Restarting core services').waitFor()
  await page.keyboard.press('Escape')
  await lost.waitFor()
  await cluster.control('reset')
  await lost.waitFor({ state: 'detached' })

  await upgrade('completed')
  await dialog.getByText('Node upgraded to 21.0.0').waitFor()
  await dialog.getByRole('button', { name: 'Done' }).click()
  await page.getByRole('cell', { name: '21.0.0' }).waitFor()
  await cluster.control('down', { ms: 60_000 })
  await lost.waitFor()
  await cluster.control('drop') // It is back at once.
  await lost.waitFor({ state: 'detached' })
})

it('the newest log line stays in sight, however high the lines before it are', async () => {
  const inSight = async (text: string) => {
    await page.getByText(text, { exact: true }).waitFor()
    await expect.poll(() => page.getByText(text, { exact: true }).evaluate(isInSight)).toBe(true)
  }
  const isInSight = (line: Element) => {
    const { top, bottom } = line.closest('[role=log]')!.getBoundingClientRect()
    return line.getBoundingClientRect().top >= top && line.getBoundingClientRect().bottom <= bottom
  }
  const say = (...messages: string[]) =>
    cluster.control('log', { lines: messages.map((message) => ['warn', 'Engine', message]) })

  await page.getByRole('link', { name: 'Live Logs' }).click()
  await page.getByText('connected', { exact: true }).waitFor()
  await say('x'.repeat(20_000), 'after the high line')
  await inSight('after the high line')
  await page.setViewportSize({ width: 900, height: 600 })
  await inSight('after the high line')
  const labels = page.getByLabel('Further labels')
  await labels.pressSequentially('Eng')
  await say('in the narrow window')
  await inSight('in the narrow window')
  expect(await labels.inputValue()).toBe('Eng')
  await page.setViewportSize({ width: 1280, height: 800 })
  await page.getByRole('link', { name: 'Cluster Updates' }).click()
})

// The browser treats a desktop window's pages differently from those of a server.
it('live logs of a desktop window go on when the cluster is back', async () => {
  const studio = await startStudio(newDataDir())
  const logs = await studio.open(cluster, 'live-logs')
  const connected = logs.getByText('connected', { exact: true })
  await connected.waitFor()
  await cluster.control('drop', { ms: 60_000 })
  await logs.getByText('reconnecting…').waitFor()
  await cluster.control('drop') // It is back at once.
  await connected.waitFor()
  await studio.quit()
})

it('live logs go on after a cut line, leave no stream open, and tell a sixth viewer why there is none', async () => {
  const openLogs = () => page.getByRole('link', { name: 'Live Logs' }).click()
  const leave = () => page.getByRole('link', { name: 'Cluster Updates' }).click()
  const viewers = async () => (await cluster.asDemo('_system/logs/scopes', {}, 'GET')).subscriber_count
  const say = (message: string) => cluster.control('log', { lines: [['warn', 'Engine', message]] })
  const connected = page.getByText('connected', { exact: true })

  await openLogs()
  await connected.waitFor()
  // Long before the next refresh.
  await page.getByText('1 viewer watching').waitFor({ timeout: 5000 })
  await say('before the cut')
  await page.getByText('before the cut').waitFor()
  await cluster.control('drop', { ms: 60_000 })
  await page.getByText('reconnecting…').waitFor()
  await cluster.control('drop')
  await connected.waitFor()
  await say('after the cut')
  await page.getByText('after the cut').waitFor()
  expect(await viewers()).toBe(1)
  await leave()
  await expect.poll(viewers).toBe(0)

  const stream = `http://${cluster.host}:8000/api/v1/_system/logs/stream?access_token=${await cluster.token()}`
  const others = Array.from({ length: 5 }, () => get(stream, (answer) => answer.resume()).on('error', () => {}))
  endLater(() => others.forEach((other) => other.destroy()))
  await expect.poll(viewers).toBe(5)
  await openLogs()
  await page.getByText('No connection to the log: too many viewers').waitFor()
})
