import { expect, it } from 'vitest'
import { useWindows } from './support/windows'

const { cluster, openWindow } = useWindows()

const RANGES = '_system/local_devices/ranges'
async function sentRanges() {
  const { calls } = await cluster.calls()
  return calls.flatMap(({ method, path, body }) =>
    method === 'POST' && path === RANGES ? [(body as { data: unknown }).data] : [],
  )
}

it('adds an IP range of the chosen kind once all of it is there, and removes it', async () => {
  const page = await openWindow('demo', 'devices/create-range')
  const addresses = page.getByLabel('IP Range')
  const save = page.getByRole('button', { name: 'Save', exact: true })
  const marked = () =>
    page.locator('[aria-invalid=true]').evaluateAll((all) => all.map((one) => one.id && one.getAttribute('name')))

  await page.getByLabel('Status port').fill('0')
  await save.click()
  await expect.poll(marked).toEqual(['ip_range', 'status_port'])
  await page.getByLabel('Type').selectOption('Zebra printer')
  expect(await marked()).toEqual([])
  await addresses.fill('the workshop')
  await save.click()
  await page.getByRole('alert').getByText('INVALID_BODY').waitFor()
  expect(await marked()).toEqual(['ip_range'])

  await page.getByLabel('Type').selectOption('Dobot')
  expect([await addresses.inputValue(), await page.getByLabel('Status port').inputValue()]).toEqual(['', '0'])
  await page.getByLabel('Type').selectOption('Zebra printer')
  await addresses.fill(' 10.0.7.10-10.0.7.40 ')
  await save.click()
  const range = page.getByRole('row').filter({ hasText: '10.0.7.10-10.0.7.40' })
  await range.getByText('zebra_printer').waitFor()
  const ports = { device_type: 'zebra_printer', status_port: 80, zebra_port: 9200 }
  expect(await sentRanges()).toEqual([
    { ip_range: 'the workshop', ...ports },
    { ip_range: '10.0.7.10-10.0.7.40', ...ports },
  ])

  await range.getByRole('button', { name: 'Delete' }).click()
  await page.getByRole('row', { name: 'Delete this item?' }).getByRole('button', { name: 'Delete' }).click()
  await range.waitFor({ state: 'detached' })
  expect(await cluster.asDemo(`${RANGES}/search`, {})).toHaveLength(2)
})
