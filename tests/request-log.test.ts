import { expect, it } from 'vitest'
import { useWindows } from './support/windows'

const { openWindow } = useWindows()

it('leads from the log to what a failing request sent, and to all others of its client', async () => {
  const page = await openWindow('demo', 'traffic/requests?search=status:>=500 country:DK')
  const failing = page.getByRole('row').filter({ hasText: '/1/api/v1/orders' }).first()
  await failing.click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Filters' }).click()
  await page.getByRole('menuitem', { name: 'Filter by URI' }).click()
  await page.getByText('URL = /1/api/v1/orders').waitFor()
  await page.getByRole('radio', { name: '24h' }).click()
  await expect.poll(() => page.getByRole('row').count(), { timeout: 20_000 }).toBeGreaterThan(10)

  await failing.click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'View request body' }).click()
  await page.getByRole('dialog', { name: 'Request Body' }).getByText('"1.249,00"').first().waitFor()
  await page.keyboard.press('Escape')
  await failing.getByRole('link').click()
  await page.getByRole('heading', { name: 'POST /v1/orders' }).waitFor()
  await page.getByText('is no number').waitFor()

  const [log] = await Promise.all([
    page.waitForEvent('popup'),
    page.getByRole('link', { name: 'View all requests from this IP' }).click(),
  ])
  await log.getByText('IP address =').waitFor()
})

it('leads from a slow endpoint to its requests', async () => {
  const page = await openWindow('demo', 'traffic/insights')
  await page.getByRole('row', { name: 'POST /v1/orders' }).getByRole('link').click()
  await page.getByRole('row').filter({ hasText: '/1/api/v1/orders' }).first().waitFor()
})

it('shows what requests hold as text', async () => {
  const page = await openWindow('demo', 'apihistory?search=spade')
  const row = page.getByRole('row').filter({ hasText: '"<b>spade</b>"' })
  await row.getByRole('button', { name: 'Query' }).click()
  await page.getByRole('dialog', { name: 'Query Parameters' }).getByText('<b>spade</b>').waitFor()
})
