import { expect, it } from 'vitest'
import { useWindows } from './support/windows'

const { cluster, openWindow } = useWindows()

interface Device {
  id: string
  name: string
  type: string
  available: boolean
}
const devices = async (): Promise<Device[]> => (await cluster.asDemo('_system/homeassist/devices', {}, 'GET')).devices

it('shows what needs a visit as it happens, also after a lost connection', async () => {
  const page = await openWindow('demo', 'home-automation/dashboard')
  const attention = page.getByText('needing attention').locator('../..')
  await page.getByText('waiting for the first report').waitFor()
  const before = Number(await attention.getByRole('definition').first().textContent())
  const [light, other] = (await devices()).filter(({ type, available }) => type === 'light' && available)

  await cluster.control('device', { id: light!.id, capability: 'power', value: true })
  await page.getByRole('listitem').filter({ hasText: light!.name }).getByText('On').waitFor()
  await cluster.control('drop', { ms: 500 })
  await cluster.control('device', { id: other!.id, available: false })
  await attention.getByText(String(before + 1), { exact: true }).waitFor()
  const silent = page.getByRole('list', { name: 'Needing attention' }).getByRole('listitem').first()
  expect(await silent.innerText()).toMatch(/^2 devices not responding\s/)
  await silent.getByRole('link', { name: 'Leak sensor, evaporator tray Cold store' }).waitFor()
})

it('makes a public page that answers, and keeps what was typed for the next one', async () => {
  const page = await openWindow('demo', 'home-automation/dashboard')
  const generate = page.getByRole('button', { name: 'Generate dashboard' })
  await generate.focus()
  await page.keyboard.press('Enter')
  await page.keyboard.press('ControlOrMeta+a')
  await page.keyboard.type('house')
  await page.keyboard.press('Enter')
  await page.getByText('Your dashboard is live.').waitFor()
  const { calls } = await cluster.calls()
  expect(calls.findLast(({ path }) => path.endsWith('homeassist/dashboard'))!.body).toEqual({
    uri: 'house',
    title: 'Home',
    group_by: 'room',
    graph_hours: 24,
    show_unadopted: true,
    show_graphs: true,
  })
  expect(await (await fetch(`http://${cluster.host}:8000/house`)).text()).toContain('Home')

  await page.keyboard.press('Escape')
  await generate.click()
  await page.getByRole('button', { name: 'Generate', exact: true }).click()
  await page.getByRole('alert').getByText('PAGE_ADDRESS_TAKEN').waitFor()
  expect(await page.getByLabel('Page address').inputValue()).toBe('house')
})

it('sends nothing of what is typed for an integration', async () => {
  const page = await openWindow('demo', 'home-automation/integrations')
  await page.getByRole('button', { name: 'Add integration' }).click()
  await page.getByRole('button', { name: 'Philips Hue bridge' }).click()
  const connect = page.getByRole('button', { name: 'Connect', exact: true })
  await page.getByLabel('Bridge address').fill('10.0.0.7')
  expect(await connect.isDisabled()).toBe(true)
  await page.getByLabel('Application key').fill('marked-secret')
  await connect.click()
  await page.keyboard.press('Escape')
  await page.getByRole('alert').getByText('Dial tcp 10.0.0.7:443').waitFor()
  await page.getByLabel('Bridge address').fill('192.168.1.9')
  await page.keyboard.press('Enter')
  await page.getByText('That is the whole flow').waitFor()
  await page.getByRole('button', { name: 'Done' }).click()

  const test = page.getByRole('listitem').filter({ hasText: 'Hall climate' }).getByRole('button', { name: 'Test' })
  await test.press('Enter')
  await page.getByText('no longer on this node').waitFor()
  expect(await test.evaluate((button) => button === document.activeElement)).toBe(true)

  const lights = page.getByRole('listitem').filter({ hasText: 'Hall lights' })
  await lights.getByRole('button', { name: 'Edit' }).click()
  expect(await connect.isDisabled()).toBe(false)
  await page.getByRole('button', { name: 'Replace Application key' }).click()
  expect(await connect.isDisabled()).toBe(true)
  await page.keyboard.type('marked-secret')
  await connect.click()
  await page.getByText('That is the whole flow').waitFor()
  expect(JSON.stringify(await cluster.calls())).not.toContain('marked-secret')
})
