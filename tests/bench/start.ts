import { execFileSync } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { gzipSync } from 'node:zlib'
import { afterAll, it } from 'vitest'
import { benchSearch } from '../../packages/dev-cluster/search.bench'
import { median } from '../support/figures'
import { cleanUp, newDataDir, removeDataDir, startCluster, startStudio } from '../support/studio'

const DIST = join(import.meta.dirname, '../../dist')
const say = (name: string, figure: number, unit: string) => console.log(`${name}: ${figure.toFixed(1)} ${unit}`)

afterAll(cleanUp)

it('start, memory and bridge', async () => {
  const cluster = await startCluster('127.0.0.41')
  const starts: number[] = []
  const data = newDataDir()
  for (let run = 0; run < 6; run++) {
    const began = performance.timeOrigin + performance.now()
    const studio = await startStudio(data)
    const page = await studio.frame('//app.')
    await page.waitForSelector('#host')
    const painted = () => performance.timeOrigin + performance.getEntriesByName('first-contentful-paint')[0]!.startTime
    starts.push((await page.evaluate(painted)) - began)
    if (run === 5) {
      const loaded = await page.evaluate(() =>
        performance.getEntriesByType('resource').map(({ name }) => new URL(name).pathname),
      )
      const scripts = loaded.filter((path) => path.endsWith('.js'))
      const bytes = scripts.reduce((sum, path) => sum + gzipSync(readFileSync(join(DIST, path))).length, 0)
      say(`script of the first screen, ${scripts.length} files, gzip`, bytes / 1024, 'KB')
      const trips = await page.evaluate(async () => {
        const times: number[] = []
        for (let i = 0; i < 500; i++) {
          const from = performance.now()
          await kelmDesktop!.getAppVersion()
          times.push(performance.now() - from)
        }
        return times
      })
      say('bridge round trip, median', median(trips), 'ms')
      const memory = (windows: string) => {
        const browser = Number(execFileSync('pgrep', ['-P', String(studio.process.pid)]).toString())
        say(`memory of the host process, ${windows}`, residentMb(studio.process.pid!), 'MB')
        say(`memory of the browser, ${windows}`, treeMb(browser), 'MB')
      }
      memory('one window')
      const token = await cluster.token()
      await page.evaluate(
        async ([host, token]) => {
          for (const name of [host!, '127.0.0.42']) {
            await kelmDesktop!.vaultSave({ host: name, username: 'demo', token: token! })
            await kelmDesktop!.rememberCluster(name)
            await kelmDesktop!.openCluster(name)
          }
        },
        [cluster.host, token],
      )
      await (await studio.frame(`/${cluster.host}/`)).locator('.side > footer', { hasText: 'Robin Vale' }).waitFor()
      await (await studio.frame('/127.0.0.42/')).waitForSelector('#host')
      memory('three windows')
    }
    await studio.quit()
  }
  removeDataDir(data)
  const [first, ...later] = starts
  say('start to painted sign-in page, the very first', first!, 'ms')
  say('start to painted sign-in page, later, median of 5', median(later), 'ms')
  await cluster.stop()
})

it('development cluster', () => {
  for (const { name, milliseconds } of benchSearch()) say(name, milliseconds, 'ms')
})

/** Shared memory is split among the processes that share it. */
function residentMb(pid: number): number {
  try {
    return Number(/^Pss:\s+(\d+)/m.exec(readFileSync(`/proc/${pid}/smaps_rollup`, 'utf8'))![1]) / 1024
  } catch {
    return 0 // It ended in the meantime.
  }
}

function treeMb(pid: number): number {
  let children: string[] = []
  try {
    children = execFileSync('pgrep', ['-P', String(pid)])
      .toString()
      .trim()
      .split('\n')
  } catch {
    // pgrep fails when there are none.
  }
  return residentMb(pid) + children.reduce((sum, child) => sum + treeMb(Number(child)), 0)
}
