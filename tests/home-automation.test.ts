import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { useWindows } from './support/windows'

const { cluster, openWindow } = useWindows()

interface Device {
  id: string
  name: string
  type: string
  adopted: boolean
}
const HOME = '_system/homeassist'
const allDevices = async (): Promise<Device[]> =>
  (await cluster.asDemo(`${HOME}/devices?include_unadopted=1`, {}, 'GET')).devices
const named = async (name: string) => (await allDevices()).find((device) => device.name === name)!
const cardOf = (page: Page, name: string) => page.getByRole('article').filter({ hasText: name })
const chip = (page: Page, name: string, text: string) => cardOf(page, name).locator('.chips').getByText(text)

async function sent(path: string) {
  const { calls } = await cluster.calls()
  return calls.flatMap((call) => (call.method !== 'GET' && call.path.startsWith(`${HOME}/${path}`) ? [call.body] : []))
}

it('shows in every window what the building does, also after a lost connection', async () => {
  const door = await named('Dock door 1')
  const [list, device] = await Promise.all([
    openWindow('demo', 'home-automation/devices'),
    openWindow('demo', `home-automation/devices/${door.id}`),
  ])
  const tile = device.locator('dl > div').filter({ hasText: 'Contact' })
  await cardOf(list, 'Dock door 1').waitFor()
  await tile.waitFor()
  for (const [value, text] of [
    [true, 'Open'],
    [false, 'Closed'],
    [true, 'Open'],
  ] as const) {
    await cluster.control('device', { id: door.id, capability: 'contact', value })
    await chip(list, 'Dock door 1', text).waitFor()
    await tile.getByText(text).waitFor()
  }

  await cluster.control('drop', { ms: 1500 })
  await cluster.control('device', { id: door.id, capability: 'contact', value: false })
  await cluster.control('device', { id: (await named('Label bench')).id, capability: 'brightness', value: 37 })
  await cluster.control('device', { id: (await named('Cold store door')).id, available: false })
  await tile.getByText('Closed').waitFor()
  await chip(list, 'Dock door 1', 'Closed').waitFor()
  await cardOf(list, 'Label bench').getByText('37%').waitFor()
  await cardOf(list, 'Cold store door').getByText('Not responding').waitFor()

  await cluster.control('down', { ms: 60_000 })
  const outdated = [list, device].map((page) => page.getByText('may have changed since'))
  for (const notice of outdated) await notice.waitFor()
  await cluster.control('drop') // It is back at once.
  for (const notice of outdated) await notice.waitFor({ state: 'detached' })
})

it('puts a new lamp into service without a mouse', async () => {
  const page = await openWindow('demo', 'home-automation/adopt')
  const press = (name: string | RegExp, within: Pick<Page, 'getByRole'> = page) =>
    within.getByRole('button', { name }).press('Enter')
  const before = (await allDevices()).length
  await cardOf(page, 'Yard light').waitFor()
  await press('Open pairing')
  await page.getByText('Pairing is open on Zigbee').waitFor()
  await expect.poll(() => page.getByRole('article').count(), { timeout: 20_000 }).toBe(5)
  expect((await allDevices()).length).toBe(before + 1)
  // The keyboard is still where it was, here and wherever what was pressed goes away.
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: 'Open pairing' }).waitFor()

  const lamp = cardOf(page, 'Yard light')
  await press('Identify Yard light')
  await page.getByText('Yard light was asked to flash.').waitFor()
  await lamp.getByLabel('Room for Yard light').fill('Gate ')
  const inService = async () => (await allDevices()).filter(({ adopted }) => adopted).length
  const expected = (await inService()) + 1
  await page.keyboard.down('Enter')
  await lamp.waitFor({ state: 'detached' })
  await page.locator('[aria-label^="Room for"]:focus').waitFor()
  // The key is still held down, and must not adopt the next device too.
  await page.keyboard.down('Enter')
  await page.keyboard.up('Enter')

  await page.getByRole('link', { name: 'Rooms' }).press('Enter')
  await press(/^Gate/)
  await press('Close')
  await page.keyboard.press('Enter')
  await page.getByRole('link', { name: 'Open' }).press('Enter')
  const name = page.getByLabel('Name')
  await name.fill('Gate lamp ')
  // A report of the lamp that comes meanwhile must not replace the name that is being typed.
  const { id } = await named('Yard light')
  await cluster.control('device', { id, capability: 'brightness', value: 12 })
  await page.getByText('12 %').first().waitFor()
  await name.press('Enter')
  await page.getByRole('heading', { name: 'Gate lamp', level: 1 }).waitFor()
  expect(await named('Gate lamp')).toMatchObject({ room: 'Gate' })
  expect(await inService()).toBe(expected)

  const brightness = page.getByLabel('Brightness')
  await brightness.press('End')
  await page.getByText('100 %').first().waitFor()
  await brightness.press('Home')
  await page.getByRole('cell', { name: '0 %', exact: true }).waitFor()
  await press('On')
  await page.getByRole('button', { name: 'On', exact: true }).and(page.locator('.is-on')).waitFor()
  expect(await sent(`devices/${id}/command`)).toEqual([
    { capability: 'power', value: true },
    { capability: 'brightness', value: 100 },
    { capability: 'power', value: false },
    { capability: 'brightness', value: 0 },
    { capability: 'power', value: true },
  ])

  await name.fill('Lamp by the')
  await press('Forget device')
  await press('Forget device', page.getByRole('alertdialog'))
  await page.getByRole('heading', { name: 'Devices', level: 1 }).waitFor()
  expect(await cardOf(page, 'Gate lamp').count()).toBe(0)
})

it('puts all sensors of a radio into service at once', async () => {
  const page = await openWindow('demo', 'home-automation/adopt')
  const suggested = page.locator('datalist option').first()
  await suggested.waitFor({ state: 'attached' })
  const written = await suggested.evaluateHandle((option) => {
    const records: MutationRecord[] = []
    new MutationObserver((news) => records.push(...news)).observe(option, { attributes: true })
    return records
  })
  const motion = (await allDevices()).find(({ adopted, type }) => !adopted && type === 'sensor')!
  await cluster.control('device', { id: motion.id, capability: 'illuminance', value: 4321 })
  await page.getByText('4321 lx').waitFor()
  // If suggestions were written anew, a highlighted one would be lost, and Enter would take the half-typed room.
  expect(await written.evaluate((records) => records.length)).toBe(0)

  await page.getByLabel('Source').selectOption('zigbee')
  await page.getByRole('button', { name: 'Select all' }).press('Enter')
  const adopt = page.getByRole('button', { name: /^Adopt \d+$/ })
  await cluster.control('fail', { method: 'POST', path: `${HOME}/devices/adopt`, code: 'NOT_NOW', times: 1 })
  await adopt.press('Enter')
  await page.getByRole('alert').getByText('NOT_NOW').waitFor()
  // The keyboard is still on the button.
  await page.keyboard.press('Enter')
  await page.getByText('Nothing left from Zigbee').waitFor()
  await page.getByRole('button', { name: 'Show all sources' }).press('Enter')
  await page.locator('select:focus').waitFor()
  await page.getByRole('article').first().waitFor()
})

it('says what was refused, and what is not known', async () => {
  const { id } = await named('Leak sensor, evaporator tray')
  await cluster.control('fail', { method: 'GET', path: `${HOME}/devices`, code: 'INTERNAL_ERROR' })
  const page = await openWindow('demo', 'home-automation/alerts')
  await page.getByRole('alert').getByText('INTERNAL_ERROR').waitFor()
  expect(await page.getByText('Everything is reporting').count()).toBe(0)
  await cluster.control('calm')
  await page.getByRole('button', { name: 'Try again' }).press('Enter')
  await cardOf(page, 'Leak sensor').getByText('Battery 8%').waitFor()
  await page.locator('article :focus').waitFor()
  for (const [path, next] of [
    ['rooms', 'Cold store'],
    ['dashboard', 'needing attention'],
  ] as const) {
    await cluster.control('fail', { method: 'GET', path: `${HOME}/devices`, code: 'INTERNAL_ERROR' })
    await page.goto(page.url().replace(/[a-z]+$/, path))
    const again = page.getByRole('button', { name: 'Try again' })
    await again.waitFor()
    await cluster.control('calm')
    await again.press('Enter')
    await page.locator(':focus', { hasText: next }).waitFor()
  }
  await page.goto(page.url().replace(/[a-z]+$/, 'alerts'))

  // When devices can't be read, the page must not claim that all is well because it was so before.
  const none = { method: 'GET', path: `${HOME}/devices`, raw: '{"devices":[]}' }
  await cluster.control('fail', none)
  await page.reload()
  await page.getByText('Everything is reporting').waitFor()
  await cluster.control('calm')
  await cluster.control('fail', { method: 'GET', path: `${HOME}/devices`, code: 'INTERNAL_ERROR' })
  await cluster.control('drop')
  await page.getByText('could not be read again').waitFor()
  expect(await page.getByText(/Everything is reporting|Nothing needs attention/).count()).toBe(0)
  for (const [path, counted] of [
    ['devices', 'known to this node'],
    ['dashboard', 'adopted devices'],
  ] as const) {
    await cluster.control('calm')
    await cluster.control('fail', none)
    await page.goto(page.url().replace(/[a-z]+$/, path))
    await page.getByText(counted).waitFor()
    await cluster.control('calm')
    await cluster.control('fail', { method: 'GET', path: `${HOME}/devices`, code: 'INTERNAL_ERROR' })
    await cluster.control('drop')
    await page.getByText('could not be read again').waitFor()
    expect(await page.getByText(counted).count()).toBe(0)
  }
  await cluster.control('calm')

  await cluster.control('fail', { method: 'DELETE', path: HOME, code: 'INSUFFICIENT_PERMISSIONS' })
  await page.goto(page.url().replace(/[a-z]+$/, `devices/${id}`))
  await page.getByRole('button', { name: 'Forget device' }).click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Forget device' }).click()
  await page.getByRole('alert').getByText('INSUFFICIENT_PERMISSIONS').waitFor()
  await cluster.control('calm')
})
